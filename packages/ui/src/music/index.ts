import './arrange/parts.ts';
import './automation/parts.ts';
import './chat/parts.tsx';
import './deliver/parts.ts';
import './inspector/parts.ts';
import './instruments/parts.ts';
import './interop/parts.ts';
import './menu/parts.tsx';
import './mixer/parts.ts';
import './recording/parts.ts';
import './references/parts.ts';
import './roll/parts.ts';
import './samples/parts.ts';
import './song/parts.ts';
import './spectrum/parts.ts';
import './typing/parts.ts';

export { MusicScreen } from './mode/index.ts';
export { musicContextText } from './session/index.ts';
