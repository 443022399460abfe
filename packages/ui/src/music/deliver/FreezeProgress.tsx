import { tx } from '@lumivane/core/i18n';
import type { ProjectClient } from '@lumivane/tessik-client/client';
import { useRow } from '../mirror/index.ts';
import { useFreezing } from './freeze.ts';

/** Freezing takes as long as listening to a part of the song: it shows, and can be ended. */
export function FreezeProgress({ project }: { project: ProjectClient }) {
  const { trackId, fraction, cancel } = useFreezing();
  const name = useRow(project.mirror, 'tracks', trackId ?? '')?.name;
  if (trackId === null || name === undefined) return null;
  return (
    <div className="mu-freezing" role="status">
      <span>{tx('正在渲染：{name}', { name })}</span>
      <progress value={fraction} max={1} aria-label={tx('进度')} />
      <button type="button" className="btn s" onClick={cancel}>
        {tx('取消')}
      </button>
    </div>
  );
}
