export { Widget } from './Widget.tsx';
