/*
 * Importing this module sets the chat's widget view, whose component comes through a dynamic
 * import.
 */
import { lazy } from '../../kit/controls/index.ts';
import { setWidgetView } from '../chat-places/index.ts';

setWidgetView(lazy(() => import('./ChatWidget.tsx')));
