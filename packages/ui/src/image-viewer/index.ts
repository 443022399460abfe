/*
 * Importing this module registers the image viewer as a layer that loads on first use, and a start
 * step that adds the image actions before it installs the viewer.
 */
import './image-viewer.css';
import { tx } from '@lumivane/core/i18n';
import { lazy } from 'react';
import { registerImageActions, registerStartStep, registerView } from '../app/index.ts';
import { installImageViewer } from './content-images.ts';
import { imageActions } from './image-actions.tsx';

export { imagePng } from './image-data.ts';
export { openImage } from './open-image.ts';

registerView('layer', {
  id: 'image-viewer',
  label: () => tx('图片'),
  component: lazy(() => import('./ImageViewer.tsx')),
});
// The result of `installImageViewer` is handed on to whatever runs the start steps.
registerStartStep('start', () => {
  registerImageActions(imageActions());
  return installImageViewer();
});
