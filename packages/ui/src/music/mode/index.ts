export { MusicScreen } from './MusicScreen.tsx';
export { projectNavigation } from './navigation.ts';
export { SongButton } from './SongButton.tsx';
