import './language.ts';
import { App } from '@lumivane/ui';
import { createRoot } from 'react-dom/client';
import { platform } from './platform/index.ts';
import { routeOf } from './route.ts';

const { root } = routeOf(location.hash);
// The windows of the other two roots are opened once there is something to show in them.
if (root === 'app') createRoot(document.getElementById('root') as HTMLElement).render(<App platform={platform} />);
