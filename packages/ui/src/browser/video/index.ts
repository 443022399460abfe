export { VideoMenu } from './VideoMenu.tsx';
