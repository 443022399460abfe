/*
 * Shows and edits the settings of the clips selected in the arrange view. Note clips and audio
 * clips live in separate tables, so the selected ids are matched against both, and each kind gets
 * its own block when present. Note clips move as a group, audio clips take one gain together, and
 * both changes go through commitEdit.
 */
import { tx } from '@lumivane/core/i18n';
import type { AudioClipRow, ClipRow } from '@lumivane/core/music';
import type { ProjectClient } from '@lumivane/tessik-client/client';
import { commitEdit } from '../edits/index.ts';
import { useTable } from '../mirror/index.ts';
import { canEditProject } from '../session/index.ts';
import { useArrangeView } from '../state/index.ts';
import { NumberRow } from './NumberRow.tsx';

const GAIN = { min: -60, max: 12, step: 0.5 };

function NoteClip({ project, clips }: { project: ProjectClient; clips: ClipRow[] }) {
  const startBar = Math.min(...clips.map((clip) => clip.startBar));
  const endBar = Math.max(...clips.map((clip) => clip.endBar));
  const notes = clips.reduce((sum, { id }) => sum + project.mirror.noteIdsOfClip(id).length, 0);
  const clipIds = clips.map(({ id }) => id);
  return (
    <>
      <NumberRow
        label={tx('开始小节')}
        value={startBar}
        min={1}
        max={9999}
        step={1}
        disabled={!canEditProject()}
        commit={(bar) => {
          // The field shows the earliest start bar, but the edit shifts the whole group: with
          // clips at 3 and 5, entering 6 moves them by 3, to 6 and 8. An unchanged bar sends no
          // edit.
          const deltaBars = Math.round(bar) - startBar;
          return deltaBars !== 0 && commitEdit([{ cmd: 'moveClips', clipIds, deltaBars }], tx('移动片段'));
        }}
      />
      <p className="mu-insp-row">
        <span>{tx('长度')}</span>
        {tx('{bars} 小节，{notes} 个音符', { bars: endBar - startBar + 1, notes })}
      </p>
    </>
  );
}

function SoundClips({ clips }: { clips: AudioClipRow[] }) {
  // The first clip stands for the group, so the list must not be empty; ClipFields renders this
  // only with at least one. A commit gives all of them the same gain.
  const [{ source, gainDb = 0 }] = clips;
  const name = source.path.split(/[\\/]/).at(-1);
  return (
    <>
      <p className="mu-insp-row" title={source.path}>
        <span>{tx('文件')}</span>
        <em>{clips.length > 1 ? tx('{n} 段录音', { n: clips.length }) : name}</em>
      </p>
      <NumberRow
        label={tx('片段增益')}
        unit="dB"
        value={gainDb}
        {...GAIN}
        disabled={!canEditProject()}
        commit={(value) =>
          commitEdit(
            clips.map(({ id }) => ({ cmd: 'updateAudioClip' as const, audioClipId: id, gainDb: value })),
            tx('片段增益'),
          )
        }
      />
    </>
  );
}

/** What can be set on the selected clips. */
export function ClipFields({ project }: { project: ProjectClient }) {
  const selected = useArrangeView((view) => view.selClips);
  const clips = useTable(project.mirror, 'clips').filter(({ id }) => selected.has(id));
  const sounds = useTable(project.mirror, 'audioClips').filter(({ id }) => selected.has(id));
  return (
    <>
      {clips.length > 0 && <NoteClip project={project} clips={clips} />}
      {sounds.length > 0 && <SoundClips clips={sounds} />}
    </>
  );
}
