export { MeterCanvases } from './MeterCanvases.tsx';
export { metersFor } from './store.ts';
