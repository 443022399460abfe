export { MusicScreen } from './MusicScreen.tsx';
export { type ProjectOpener, projectNavigation } from './navigation.ts';
