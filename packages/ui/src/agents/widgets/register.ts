import { lazy } from '../../kit/controls/index.ts';
import { registerWidgetView } from '../thread/index.ts';

registerWidgetView(lazy(() => import('./ChatWidget.tsx')));
