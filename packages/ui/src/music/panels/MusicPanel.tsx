/*
 * Draws the shared frame of a panel: a head with a title or custom content, a close button, the
 * body and a resizer on one edge. It keeps no size of its own; dragging reports through onSize,
 * and the new size must come back as a prop.
 */
import { tx } from '@lumivane/core/i18n';
import { X } from 'lucide-react';
import type { ReactNode } from 'react';
import { IconButton } from '../../kit/controls/index.ts';
import { PanelResizer } from './PanelResizer.tsx';

export interface MusicPanelProps {
  id: string;
  title: string;
  /** In place of the title. */
  head?: ReactNode;
  size: number;
  min: number;
  max: number;
  /** The edge that can be dragged. */
  edge: 'top' | 'right' | 'left';
  onSize: (size: number) => void;
  onClose: () => void;
  children: ReactNode;
}

/** In pixels. Narrower than this, only the user makes a panel. */
const LEAST_WIDTH = 240;

/** The frame of the panels around the lanes. */
export function MusicPanel({ id, title, head, size, min, max, edge, onSize, onClose, children }: MusicPanelProps) {
  // Only a panel dragged by its top edge is sized by height. For the others the layout may squeeze
  // the width down to 240 pixels or min: 300 with a min of 200 can shrink to 240, but 220 stays
  // 220.
  const upright = edge === 'top';
  return (
    <section
      className={`mu-panel mu-panel-${id}`}
      data-panel={id}
      aria-label={title}
      style={upright ? { height: size } : { width: size, minWidth: Math.min(size, Math.max(min, LEAST_WIDTH)) }}
    >
      <header className="mu-panel-head">
        {head ?? <strong className="mu-panel-title">{title}</strong>}
        <span className="mu-panel-gap" />
        <IconButton label={tx('关闭')} onClick={onClose}>
          <X size={14} aria-hidden />
        </IconButton>
      </header>
      <div className="mu-panel-body">{children}</div>
      <PanelResizer
        axis={upright ? 'y' : 'x'}
        direction={edge === 'right' ? 1 : -1}
        value={size}
        min={min}
        max={max}
        onChange={onSize}
        className={upright ? 'mu-resize-row' : `edge-resizer ${edge}`}
      />
    </section>
  );
}
