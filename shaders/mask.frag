// Marks what gets an outline.
out float result;
void main() { result = 1; }
