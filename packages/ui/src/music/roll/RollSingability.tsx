/*
 * Shows a button with the number of singing warnings for one track, and the warnings themselves
 * when it is opened. The data comes from the produce panel's state; while a relevant stage runs,
 * changes of the project mirror ask for it again after a pause.
 */
import { tx } from '@lumivane/core/i18n';
import type { ProjectClient } from '@lumivane/tessik-client/client';
import { TriangleAlert } from 'lucide-react';
import { type KeyboardEvent, type SyntheticEvent, useEffect, useState } from 'react';
import { useProducePanel } from '../state/index.ts';

const REFRESH_MS = 600;
/**
 * Outside these stages nothing is shown or refreshed.
 */
const STAGES = new Set<string>(['composition', 'lyric']);
const stop = (event: SyntheticEvent) => event.stopPropagation();

/** What makes the shown track hard to sing, while an agent writes its notes and words. */
export function RollSingability({ project, trackId }: { project: ProjectClient; trackId: string }) {
  const orch = useProducePanel((panel) => panel.orch);
  const refresh = useProducePanel((panel) => panel.refreshStage);
  const [open, setOpen] = useState(false);
  const active = orch?.started === true && STAGES.has(orch.stage ?? '');
  useEffect(() => {
    // Without an active stage there is no subscription, so ordinary edits cause no refresh.
    if (!active || !refresh) return;
    let timer: ReturnType<typeof setTimeout> | undefined;
    const end = project.mirror.subscribe(() => {
      // Each change restarts the wait: edits at 0, 200 and 400 ms lead to one refresh at 1000 ms.
      clearTimeout(timer);
      timer = setTimeout(refresh, REFRESH_MS);
    });
    return () => {
      end();
      // A refresh still waiting must not run after the stage has ended or the roll has closed.
      clearTimeout(timer);
    };
  }, [active, refresh, project]);
  const entry = orch?.singability?.tracks.find((track) => track.trackId === trackId);
  // A track without an entry shows nothing, but the subscription above still runs, so an entry
  // that arrives later appears.
  if (!active || !entry) return null;
  const onKeyDown = (event: KeyboardEvent) => {
    // Escape is taken only while the list is open; otherwise it goes on to the roll.
    if (event.key !== 'Escape' || !open) return;
    event.stopPropagation();
    setOpen(false);
  };
  // This counts for the whole song, so the mark can appear although the blocking warning belongs
  // to another track.
  const blocking = (orch.singability?.blocking?.length ?? 0) > 0;
  return (
    // biome-ignore lint/a11y/noStaticElementInteractions: only keeps presses from the notes below
    <div
      className="mu-roll-sing"
      data-track={trackId}
      data-blocking={blocking || undefined}
      onKeyDown={onKeyDown}
      onPointerDown={stop}
      onDoubleClick={stop}
    >
      <button
        type="button"
        className="mu-roll-sing-btn"
        aria-expanded={open}
        title={tx('演唱性')}
        aria-label={tx('演唱性')}
        onClick={() => setOpen(!open)}
      >
        <TriangleAlert size={13} aria-hidden />
        {entry.warnings.length}
      </button>
      {open && (
        <ul className="mu-roll-sing-list glass" aria-label={tx('演唱性')}>
          {entry.warnings.map(({ code, message, fixHint }) => (
            <li key={`${code} ${message}`} data-code={code}>
              {message} {fixHint && <em>{fixHint}</em>}
            </li>
          ))}
        </ul>
      )}
    </div>
  );
}
