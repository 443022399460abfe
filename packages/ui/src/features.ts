// Every feature that puts something into the page, a line each. Their heavy parts load on first use.
import './reading/index.ts';
import './history/index.ts';
import './phone/index.ts';
import './settings/index.ts';
import './guest-keys/index.ts';
import './math-typing/index.ts';
import './source-view/index.ts';
import './map/index.ts';
import './inspector/index.ts';
import './pdf/index.ts';
import './documents/index.ts';
import './image-viewer/index.ts';
import './sources/index.ts';
import './shelf/index.ts';
import './set-views/index.ts';
import './updates/index.ts';
