/*
 * Draws a toolbar that shows a camera's scale in whole percent and changes it by smooth glides.
 * The buttons only ask the camera to move; the figure comes back through its listeners, so it
 * follows the wheel and pinches too.
 */
import { percentText, tx } from '@lumivane/core/i18n';
import { Maximize, Minus, Plus } from 'lucide-react';
import { useSyncExternalStore } from 'react';
import { IconButton } from '../../kit/controls/index.ts';
import type { Camera } from './camera.ts';

export const ZOOM_STEP = 1.25;

interface ZoomBarProps {
  camera: Camera;
  onShowAll: () => void;
}

/** The scale of the canvas, and the ways to change it. */
export function ZoomBar({ camera, onShowAll }: ZoomBarProps) {
  // The snapshot is a rounded number, so a movement that leaves the percentage as it was, such as
  // a drag, renders nothing anew.
  const percent = useSyncExternalStore(
    (changed) => camera.listen(changed),
    () => Math.round(camera.view.zoom * 100),
  );
  return (
    <div className="zoom-bar" role="toolbar" aria-label={tx('缩放')}>
      <IconButton label={tx('缩小（-）')} onClick={() => camera.glideZoom(camera.view.zoom / ZOOM_STEP)}>
        <Minus size={14} aria-hidden />
      </IconButton>
      <button type="button" className="zoom-percent" title={tx('原大小')} onClick={() => camera.glideZoom(1)}>
        {percentText(percent)}
      </button>
      <IconButton label={tx('放大（+）')} onClick={() => camera.glideZoom(camera.view.zoom * ZOOM_STEP)}>
        <Plus size={14} aria-hidden />
      </IconButton>
      <IconButton label={tx('看全图（0）')} onClick={onShowAll}>
        <Maximize size={14} aria-hidden />
      </IconButton>
    </div>
  );
}
