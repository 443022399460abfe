export { LocalModelLoading } from './LocalModelLoading.tsx';
