/*
 * Sets how loud a strip sits against the whole mix by running an engine tool. Both buttons send
 * the same strip and target; the measuring one adds dryRun. The reply is kept raw and read again
 * through readVocalLevel on each render, which yields null until there is a level to show. As long
 * as a run is in progress, a cancel button replaces both, and closing the dialog cancels too.
 */
import { tx } from '@lumivane/core/i18n';
import type { ProjectClient } from '@lumivane/tessik-client/client';
import { useState } from 'react';
import { DialogNumberField, MusicDialog, ToolProgress, useToolRun } from '../../dialogs/index.ts';
import { canRunMusicTools } from '../../session/index.ts';
import { closeMixDialog } from '../../state/index.ts';
import { formatDb } from '../controls/index.ts';
import { readVocalLevel } from './readers.ts';

/** Usual for a voice that leads. */
const STANDARD_LU = -3;

/** Brings a strip to a loudness relative to the whole mix. */
export function VocalDialog({ project, strip }: { project: ProjectClient; strip: string }) {
  const [target, setTarget] = useState(STANDARD_LU);
  const [reply, setReply] = useState<unknown>(null);
  const { run, cancel, progress, failure } = useToolRun('tessik_set_vocal_level');
  const level = readVocalLevel(reply);
  // The track's name comes first, then the strip's own, and the id last, since a strip need not
  // have a row among the tracks.
  const name = project.mirror.getRow('tracks', strip)?.name ?? project.mirror.getRow('strips', strip)?.name ?? strip;
  // Null means not measured and shows a dash, so it can't be mistaken for a level of zero.
  const lu = (value: number | null) => (value === null ? '—' : `${formatDb(value)} LU`);
  return (
    <MusicDialog
      name="vocal"
      title={`${tx('相对响度')} · ${name}`}
      onClose={() => {
        cancel();
        closeMixDialog();
      }}
      foot={
        progress === null ? (
          <>
            <button
              type="button"
              className="btn s"
              disabled={!canRunMusicTools()}
              onClick={async () => setReply((await run({ stripId: strip, relLu: target, dryRun: true })) ?? reply)}
            >
              {tx('只测量')}
            </button>
            <button
              type="button"
              className="btn p"
              data-act="apply-level"
              disabled={!canRunMusicTools()}
              onClick={async () => setReply((await run({ stripId: strip, relLu: target })) ?? reply)}
            >
              {tx('应用')}
            </button>
          </>
        ) : (
          <button type="button" className="btn s" onClick={cancel}>
            {tx('取消')}
          </button>
        )
      }
    >
      <DialogNumberField
        f="relLu"
        label={tx('比整体混音')}
        unit="LU"
        min={-40}
        max={-0.5}
        value={target}
        disabled={progress !== null}
        onChange={(value) => setTarget(value ?? STANDARD_LU)}
      />
      <ToolProgress progress={progress} failure={failure} />
      {level && (
        <dl className="mu-mx-facts">
          <div>
            <dt>{tx('原来')}</dt>
            <dd>{lu(level.before)}</dd>
          </div>
          <div className={level.clamped ? 'bad' : undefined}>
            <dt>{tx('现在')}</dt>
            <dd>{lu(level.after)}</dd>
          </div>
          <div>
            <dt>{tx('推子')}</dt>
            <dd>
              {formatDb(level.faderBefore ?? 0)} → {formatDb(level.faderAfter ?? 0)} dB
            </dd>
          </div>
        </dl>
      )}
      {level?.warning && <p className="mu-mx-note">{level.warning}</p>}
    </MusicDialog>
  );
}
