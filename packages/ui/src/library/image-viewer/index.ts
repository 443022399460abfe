export { imagePng } from './image-data.ts';
export { openImage } from './open-image.ts';
