export { MixDialogs } from './MixDialogs.tsx';
