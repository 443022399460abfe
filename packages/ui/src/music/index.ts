import './arrange/parts.ts';
import './inspector/parts.ts';
import './mixer/parts.ts';
import './roll/parts.ts';
import './spectrum/parts.ts';
import './typing/parts.ts';

export { MusicScreen } from './mode/index.ts';
export { musicContextText } from './session/index.ts';
