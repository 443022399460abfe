export { type Material, MaterialReader, readAll } from './material.ts';
export { type Found, type MaterialRequest, Materials, materialsOf } from './materials.ts';
export { resample } from './resample.ts';
export { stretch } from './stretch.ts';
