import './arrange/parts.ts';

export { MusicScreen } from './mode/index.ts';
export { musicContextText } from './session/index.ts';
