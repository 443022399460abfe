export { MusicScreen } from './MusicScreen.tsx';
export { projectNavigation } from './navigation.ts';
