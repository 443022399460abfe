/*
 * Registers the viewer as a lazily loaded layer, and a start step that adds the image actions and
 * installs the click listeners, handing back their remover.
 */
import './image-viewer.css';
import { tx } from '@lumivane/core/i18n';
import { registerImageActions, registerStartStep, registerView } from '../../frame/app/index.ts';
import { lazy } from '../../kit/controls/index.ts';
import { installImageViewer } from './content-images.ts';
import { imageActions } from './image-actions.tsx';

registerView('layer', {
  id: 'image-viewer',
  label: () => tx('图片'),
  component: lazy(() => import('./ImageViewer.tsx')),
});
registerStartStep('start', () => {
  registerImageActions(imageActions());
  return installImageViewer();
});
