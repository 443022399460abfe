import './arrange/parts.ts';
import './inspector/parts.ts';
import './mixer/parts.ts';
import './spectrum/parts.ts';

export { MusicScreen } from './mode/index.ts';
export { musicContextText } from './session/index.ts';
