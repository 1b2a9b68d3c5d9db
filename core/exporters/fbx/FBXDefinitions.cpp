/*
 * Builds the "Definitions" node of an FBX tree, which holds default property values for each class
 * of object. WriteFBXDefinitions is the entry: it calls one function per class, and each of these
 * gets an empty "Properties70" from addTemplate and appends rows to it in the order of its calls.
 * The small helpers at the top fix the type name, label and flags of a row, so that the class
 * functions give little more than names and values. Objects written elsewhere repeat only the
 * properties in which they differ.
 */
#include "core/exporters/fbx/FBXDocument.h"

namespace {
// The kinds of rows: the type's name, its label, and the values' kind.
void addVector(FBXNode& rows, const std::string& name, double value = 0) {
    // One value fills all three components, so a default with unequal components cannot go through
    // this helper.
    addFBXProperty(rows, name.c_str(), "Vector3D", "Vector", "", value, value, value);
}
void addDouble(FBXNode& rows, const std::string& name, double value = 0) { addFBXProperty(rows, name.c_str(), "double", "Number", "", value); }
void addInteger(FBXNode& rows, const char* name, int value = 0) { addFBXProperty(rows, name, "int", "Integer", "", value); }
void addEnum(FBXNode& rows, const char* name, int value = 0) { addFBXProperty(rows, name, "enum", "", "", value); }
void addBool(FBXNode& rows, const std::string& name, int value = 0) { addFBXProperty(rows, name.c_str(), "bool", "", "", value); }
// Colours and numbers carry the flag "A", which marks a property as animatable in FBX; the helpers
// above leave the flags empty.
void addColor(FBXNode& rows, const char* name, double value) { addFBXProperty(rows, name, "Color", "", "A", value, value, value); }
void addNumber(FBXNode& rows, const char* name, double value) { addFBXProperty(rows, name, "Number", "", "A", value); }
// The cast matters: addFBXProperty deduces the type of its values, and a plain 0 would go on as an
// int instead of a 64-bit time.
void addTime(FBXNode& rows, const char* name) { addFBXProperty(rows, name, "KTime", "Time", "", int64_t(0)); }
void addText(FBXNode& rows, const char* name, const char* label, const char* value) { addFBXProperty(rows, name, "KString", label, "", value); }

FBXNode& addObjectType(FBXNode& definitions, const char* type) {
    // The node is returned so that a caller can hang a template below the count. "GlobalSettings"
    // is added without one.
    FBXNode& node = definitions.add("ObjectType", type);
    node.add("Count", 1);
    return node;
}
FBXNode& addTemplate(FBXNode& definitions, const char* type, const char* name) {
    // Nests ObjectType, PropertyTemplate and Properties70, and returns the innermost, where the
    // rows belong.
    return addObjectType(definitions, type).add("PropertyTemplate", name).add("Properties70");
}

void WriteFBXMeshTemplate(FBXNode& definitions) {
    FBXNode& rows = addTemplate(definitions, "Geometry", "FbxMesh");
    addFBXProperty(rows, "Color", "ColorRGB", "Color", "", 0.8, 0.8, 0.8);
    addVector(rows, "BBoxMin");
    addVector(rows, "BBoxMax");
    for (const char* name : {"Primary Visibility", "Casts Shadows", "Receive Shadows"}) addBool(rows, name, 1);
}

void addPerAxis(FBXNode& rows, const std::string& name, void (*add)(FBXNode&, const std::string&)) {
    // "RotationStiffness" gives RotationStiffnessX, RotationStiffnessY and RotationStiffnessZ.
    for (const char* axis : {"X", "Y", "Z"}) add(rows, name + axis);
}
// Default arguments are not part of a function's type, so addBool and addDouble do not match the
// two-parameter pointer that addPerAxis takes. This wrapper and the next one do.
void addSwitch(FBXNode& rows, const std::string& name) { addBool(rows, name); }
void addZero(FBXNode& rows, const std::string& name) { addDouble(rows, name); }

void WriteFBXNodeTemplate(FBXNode& definitions) {
    FBXNode& rows = addTemplate(definitions, "Model", "FbxNode");
    // Adds nine rows for a name: the switch "Active", the vectors "Min" and "Max", and a switch
    // per axis for each of the two. `highest` sets only the vector "Max"; the lower limit is 0 and
    // the switches are off.
    auto addLimits = [&](const std::string& name, double highest) {
        addBool(rows, name + "Active");
        addVector(rows, name + "Min");
        addVector(rows, name + "Max", highest);
        addPerAxis(rows, name + "Min", addSwitch);
        addPerAxis(rows, name + "Max", addSwitch);
    };
    addEnum(rows, "QuaternionInterpolate");
    for (const char* name : {"RotationOffset", "RotationPivot", "ScalingOffset", "ScalingPivot"}) addVector(rows, name);
    addLimits("Translation", 0);
    addEnum(rows, "RotationOrder");
    addBool(rows, "RotationSpaceForLimitOnly");
    addPerAxis(rows, "RotationStiffness", addZero);
    addDouble(rows, "AxisLen", 10);
    addVector(rows, "PreRotation");
    addVector(rows, "PostRotation");
    addLimits("Rotation", 0);
    addEnum(rows, "InheritType");
    // The upper limit is 1 here, in line with the neutral scale, where translation and rotation
    // use 0.
    addLimits("Scaling", 1);
    addVector(rows, "GeometricTranslation");
    addVector(rows, "GeometricRotation");
    addVector(rows, "GeometricScaling", 1);
    for (const char* name : {"MinDampRange", "MaxDampRange", "MinDampStrength", "MaxDampStrength", "PreferedAngle"}) addPerAxis(rows, name, addZero);
    // A reference to an object has no value, so the row ends after its flags.
    for (const char* name : {"LookAtProperty", "UpVectorProperty"}) addFBXProperty(rows, name, "object", "", "");
    addBool(rows, "Show", 1);
    addBool(rows, "NegativePercentShapeSupport", 1);
    addInteger(rows, "DefaultAttributeIndex", -1);
    addBool(rows, "Freeze", 1);
    addBool(rows, "LODBox");
    // For these properties the type has the same name as the property, so `name` is passed twice.
    for (const char* name : {"Lcl Translation", "Lcl Rotation"}) addFBXProperty(rows, name, name, "", "A", 0.0, 0.0, 0.0);
    // The neutral scale. The model that WriteFBXModel adds overrides it with 100.
    addFBXProperty(rows, "Lcl Scaling", "Lcl Scaling", "", "A", 1.0, 1.0, 1.0);
    addFBXProperty(rows, "Visibility", "Visibility", "", "A", 1.0);
    addFBXProperty(rows, "Visibility Inheritance", "Visibility Inheritance", "", "", 1);
}

void WriteFBXPhongTemplate(FBXNode& definitions) {
    FBXNode& rows = addTemplate(definitions, "Material", "FbxSurfacePhong");
    addText(rows, "ShadingModel", "", "Phong");
    addBool(rows, "MultiLayer");
    // Each line pairs a colour with its factor. WriteFBXMaterial overrides some of these, such as
    // DiffuseFactor, which goes from 1 to 0.8.
    addColor(rows, "EmissiveColor", 0), addNumber(rows, "EmissiveFactor", 1);
    addColor(rows, "AmbientColor", 0.2), addNumber(rows, "AmbientFactor", 1);
    addColor(rows, "DiffuseColor", 0.8), addNumber(rows, "DiffuseFactor", 1);
    addColor(rows, "TransparentColor", 0), addNumber(rows, "TransparentFactor", 0);
    addNumber(rows, "Opacity", 1);
    addVector(rows, "NormalMap");
    addVector(rows, "Bump"), addNumber(rows, "BumpFactor", 1);
    addColor(rows, "DisplacementColor", 0), addNumber(rows, "DisplacementFactor", 1);
    addColor(rows, "VectorDisplacementColor", 0), addNumber(rows, "VectorDisplacementFactor", 1);
    addColor(rows, "SpecularColor", 0.2), addNumber(rows, "SpecularFactor", 1);
    addNumber(rows, "Shininess", 20), addNumber(rows, "ShininessExponent", 20);
    addColor(rows, "ReflectionColor", 0), addNumber(rows, "ReflectionFactor", 1);
}

void WriteFBXFileTextureTemplate(FBXNode& definitions) {
    FBXNode& rows = addTemplate(definitions, "Texture", "FbxFileTexture");
    addEnum(rows, "TextureTypeUse");
    addNumber(rows, "Texture alpha", 1);
    for (const char* name : {"CurrentMappingType", "WrapModeU", "WrapModeV"}) addEnum(rows, name);
    addBool(rows, "UVSwap");
    addBool(rows, "PremultiplyAlpha", 1);
    // addVector does not fit here: it would write the type "Vector3D" and no flag, where these
    // rows need "Vector" and "A".
    for (const char* name : {"Translation", "Rotation"}) addFBXProperty(rows, name, "Vector", "", "A", 0.0, 0.0, 0.0);
    addFBXProperty(rows, "Scaling", "Vector", "", "A", 1.0, 1.0, 1.0);
    addVector(rows, "TextureRotationPivot");
    addVector(rows, "TextureScalingPivot");
    addEnum(rows, "CurrentTextureBlendMode", 1);
    // WriteFBXTexture overrides this name with that of the UV layer in the geometry.
    addText(rows, "UVSet", "", "default");
    addBool(rows, "UseMaterial");
    addBool(rows, "UseMipMap");
}

void WriteFBXVideoTemplate(FBXNode& definitions) {
    FBXNode& rows = addTemplate(definitions, "Video", "FbxVideo");
    // Both paths are empty by default, and WriteFBXVideo fills them in for the picture.
    addText(rows, "Path", "XRefUrl", "");
    addText(rows, "RelPath", "XRefUrl", "");
    addFBXProperty(rows, "Color", "ColorRGB", "Color", "", 0.8, 0.8, 0.8);
    for (const char* name : {"ClipIn", "ClipOut", "Offset"}) addTime(rows, name);
    addDouble(rows, "PlaySpeed");
    for (const char* name : {"FreeRunning", "Loop", "Mute"}) addBool(rows, name);
    addEnum(rows, "AccessMode");
    addBool(rows, "ImageSequence");
    addInteger(rows, "ImageSequenceOffset");
    addDouble(rows, "FrameRate");
    for (const char* name : {"LastFrame", "Width", "Height", "StartFrame", "StopFrame"}) addInteger(rows, name);
    addEnum(rows, "InterlaceMode");
}
}

void WriteFBXDefinitions(FBXNode& root) {
    FBXNode& definitions = root.add("Definitions");
    definitions.add("Version", 100);
    definitions.add("Count", 4);
    // Classes are defined whether or not the file has such objects, so a mesh without a texture
    // still gets the material, texture and video templates.
    addObjectType(definitions, "GlobalSettings");
    WriteFBXMeshTemplate(definitions);
    WriteFBXNodeTemplate(definitions);
    WriteFBXPhongTemplate(definitions);
    WriteFBXFileTextureTemplate(definitions);
    WriteFBXVideoTemplate(definitions);
}
