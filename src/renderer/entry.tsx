import './language.ts';
import { App, QuickOpen } from '@lumivane/ui';
import { createRoot } from 'react-dom/client';
import { platform } from './platform/index.ts';
import { routeOf } from './route.ts';

const route = routeOf(location.hash);
const place = () => createRoot(document.getElementById('root') as HTMLElement);
// The hidden window that reads PDFs for the search shows nothing.
if (route.root === 'app') place().render(<App platform={platform} />);
else if (route.root === 'quick-open') place().render(<QuickOpen platform={platform} id={route.id} />);
