import './arrange/parts.ts';
import './automation/parts.ts';
import './chat/parts.tsx';
import './deliver/parts.ts';
import './ideas/parts.ts';
import './inspector/parts.ts';
import './instruments/parts.ts';
import './interop/parts.ts';
import './menu/parts.tsx';
import './mixer/parts.ts';
import './plan/parts.ts';
import './recording/parts.ts';
import './references/parts.ts';
import './roll/parts.ts';
import './samples/parts.ts';
import './separation/parts.ts';
import './song/parts.ts';
import './spectrum/parts.ts';
import './typing/parts.ts';
import './vocal/parts.ts';
import './voices/parts.ts';

export { MusicScreen, SongButton } from './mode/index.ts';
export { musicContextText } from './session/index.ts';

/** An instrument library in the page, for the preview in a plain browser. */
export const loadLibraryFixture = () => import('./instruments/preview/host.ts');
