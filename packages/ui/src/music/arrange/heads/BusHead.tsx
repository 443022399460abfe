/*
 * Draws the head of a bus row, with its name, a mute switch and a button that closes its
 * automation lanes. What it shows comes from the strip's row in the mirror, and muting goes out as
 * an edit. Closing the lanes changes only the view, so it works without the right to edit.
 */
import { tx } from '@lumivane/core/i18n';
import { MASTER } from '@lumivane/core/music';
import type { ProjectClient } from '@lumivane/tessik-client/client';
import { X } from 'lucide-react';
import { commitEdit } from '../../edits/index.ts';
import { useRow } from '../../mirror/index.ts';
import { setOpenLanes } from '../../state/index.ts';
import { HeadSwitch } from './HeadSwitch.tsx';

interface BusHeadProps {
  project: ProjectClient;
  id: string;
  top: number;
  height: number;
  canEd: boolean;
}

/** Stands above the lanes of a bus, as long as these show. */
export function BusHead({ project, id, top, height, canEd }: BusHeadProps) {
  const strip = useRow(project.mirror, 'strips', id);
  const isMaster = id === MASTER;
  // A bus without a strip row counts as not muted, so the first click sends mute: true. Its name
  // falls back to the id.
  const mute = strip?.mute === true;
  return (
    <div className="mu-th mu-bus-head" data-bus={id} style={{ top, height }}>
      <i className="mu-th-color" />
      <div className="mu-th-text">
        <strong className="mu-th-name">{isMaster ? tx('主输出') : (strip?.name ?? id)}</strong>
        <span className="mu-th-sound">{tx('自动化')}</span>
      </div>
      <div className="mu-th-controls">
        <HeadSwitch
          kind="mute"
          on={mute}
          disabled={!canEd}
          onClick={() => void commitEdit([{ cmd: 'setStrip', stripId: id, mute: !mute }], tx('静音'))}
        />
        <button
          type="button"
          className="mu-th-btn"
          title={tx('收起车道')}
          aria-label={tx('收起车道')}
          onClick={() => setOpenLanes(id, [])}
        >
          <X size={12} aria-hidden />
        </button>
      </div>
    </div>
  );
}
