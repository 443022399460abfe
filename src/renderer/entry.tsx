import './language.ts';
import './failure.ts';
import type { Api } from '@lumivane/core/capabilities';
import { App, loadLibraryWindow, loadSearch, QuickOpen } from '@lumivane/ui';
import { flushSync } from 'react-dom';
import { createRoot } from 'react-dom/client';
import { platform } from './platform/index.ts';
import { routeOf } from './route.ts';

declare const kq: Api;

const route = routeOf(location.hash, location.search);
const place = () => createRoot(document.getElementById('root') as HTMLElement);
// At once: the library is then asked for before the first frame is drawn, not after it.
if (route.root === 'app') flushSync(() => place().render(<App platform={platform} />));
else if (route.root === 'quick-open') place().render(<QuickOpen platform={platform} id={route.id} />);
else if (route.root === 'bots-library') void loadLibraryWindow().then(({ runUiHostCall }) => runUiHostCall(platform));
// The hidden window that reads documents for the search shows nothing.
else void loadSearch().then(({ startPdfService }) => startPdfService(kq));
