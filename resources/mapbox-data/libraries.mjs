// What the page takes from its libraries; `./bundle` makes libraries.js of it.
import maplibregl from 'maplibre-gl';
import style from 'maplibre-gl/dist/maplibre-gl.css';
import { AmbientLight, Box3, Camera, DirectionalLight, Group, Matrix4, Scene, Vector3, WebGLRenderer } from 'three';
import { GLTFLoader } from 'three/addons/loaders/GLTFLoader.js';

document.head.appendChild(document.createElement('style')).textContent = style;
window.maplibregl = maplibregl;
window.THREE = { AmbientLight, Box3, Camera, DirectionalLight, Group, Matrix4, Scene, Vector3, WebGLRenderer, GLTFLoader };
