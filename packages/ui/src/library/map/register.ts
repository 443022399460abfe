/*
 * Registers the map pane, whose view is imported lazily.
 */
import './map.css';
import { lazy, PaneWaiting } from '../../kit/controls/index.ts';
import { registerSetPane } from '../reading/index.ts';

registerSetPane(
  'map',
  lazy(() => import('./MindMapView.tsx'), PaneWaiting),
);
