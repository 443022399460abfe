/*
 * Draws the cards that show how far the agents' stages have come and what they have to say about
 * the song's brief. Stage progress, exit warnings and singability come from `orch` in the produce
 * panel's store, which `refreshStage` fills, while the reference seed and the brief's text come
 * from the brief store. A card with nothing to tell returns null, so a page can place them all
 * without checking first. Changes go out through the project client, the backtrack dialog or
 * `loadBriefView`, and come back through the stores.
 */
import { tx } from '@lumivane/core/i18n';
import { STAGES, type StageName } from '@lumivane/core/music';
import type { ProjectClient } from '@lumivane/tessik-client/client';
import { Check, TriangleAlert } from 'lucide-react';
import { useEffect } from 'react';
import { canRunMusicTools, reportMusicError } from '../session/index.ts';
import { openMusicDialog, useProducePanel } from '../state/index.ts';
import { loadBriefView, useBriefStore } from './brief.ts';
import { exitWarnings, isBlocking, refreshStage, stageLabel, stageOptions } from './stages.ts';

/** How far the agents are, and the ways for the user to send them back. */
export function StagesCard({ project }: { project: ProjectClient }) {
  const orch = useProducePanel((panel) => panel.orch);
  if (!orch?.started) return null;
  const { stage, complete, takenOver } = orch;
  // When all is complete this is one past the last index, so each step counts as done and none as
  // current. At index 2, steps 0 and 1 get a check and step 2 is current. A missing or unknown
  // stage gives -1, which marks nothing and, like the first stage, hides the button for going
  // back.
  const at = complete ? STAGES.length : STAGES.indexOf(stage as StageName);
  // The error handler is the second argument of `then`, so it receives a failed hand-back but not
  // an error from `refreshStage`. The note about the takeover stays until a new status arrives
  // without `takenOver`.
  const handBack = () => project.handBack().then(refreshStage, reportMusicError);
  return (
    <section className="mu-br-card" data-sec="stages">
      <header>
        <h3>{complete ? tx('各阶段都完成了') : tx('现在在「{stage}」', { stage: stageLabel(stage ?? '') })}</h3>
        {at > 0 && (
          <button type="button" className="btn s" onClick={() => openMusicDialog({ kind: 'backtrack' })}>
            {tx('退回…')}
          </button>
        )}
      </header>
      <ol className="mu-br-stages">
        {STAGES.map((one, index) => (
          <li
            key={one}
            data-stage={one}
            aria-current={index === at ? 'step' : undefined}
            data-done={index < at || undefined}
          >
            {index < at && <Check size={11} aria-hidden />}
            {stageLabel(one)}
          </li>
        ))}
      </ol>
      {takenOver && (
        <p className="mu-dl-note">
          {tx('你把歌从「{from}」退了回来。', { from: stageLabel(takenOver.from) })}{' '}
          <button type="button" className="btn s" disabled={!canRunMusicTools()} onClick={() => void handBack()}>
            {tx('改好了，交还给 AI')}
          </button>
        </p>
      )}
    </section>
  );
}

/**
 * `group` is the stage whose label stands before the message, and `block` marks a remark that
 * keeps the stage from ending. `fixHint` is absent, not empty, when the engine gives none.
 */
interface RemarkProps {
  code: string;
  message: string;
  fixHint?: string;
  group?: string;
  block?: boolean;
}

/**
 * `stageLabel` returns a name it doesn't know unchanged, so a group that is no stage still shows
 * as plain text.
 */
const Remark = ({ code, message, fixHint, group, block }: RemarkProps) => (
  <li data-code={code} data-group={group} className={block ? 'block' : undefined}>
    <TriangleAlert size={13} aria-hidden />
    <span>
      {group && <small className="mu-br-tag">{stageLabel(group)}</small>} {message} {fixHint && <em>{fixHint}</em>}
    </span>
  </li>
);

/** What the current stage may leave as it is, but should not. */
export function ExitCheckCard() {
  // The filtering stays outside the selector because it builds a new array on each call, which the
  // store would take for a change. Below, the part of a code before its first dot becomes the
  // group, and a code without a dot is its own group.
  const warnings = exitWarnings(useProducePanel((panel) => panel.orch));
  if (warnings.length === 0) return null;
  return (
    <section className="mu-br-card" data-sec="exit-check">
      <h3>{tx('出口检查提醒')}</h3>
      <ul className="mu-br-remarks" aria-label={tx('只警告')}>
        {warnings.map((item) => (
          <Remark key={`${item.code} ${item.message}`} {...item} group={item.code.split('.')[0]} />
        ))}
      </ul>
    </section>
  );
}

/** What makes the vocal tracks hard to sing. */
export function SingabilityCard({ project }: { project: ProjectClient }) {
  const singability = useProducePanel((panel) => panel.orch?.singability);
  // Tracks without warnings are dropped, and without a track left the card goes too, even if
  // `blocking` has entries.
  const tracks = singability?.tracks.filter(({ warnings }) => warnings.length > 0) ?? [];
  if (!singability || tracks.length === 0) return null;
  // The card's own mark needs just one entry here, but each remark is matched through
  // `isBlocking`: with only `sing.rhythm` in the list, a remark `sing.few_short_notes` is marked
  // as well.
  const { blocking } = singability;
  return (
    <section className="mu-br-card" data-sec="singability" data-blocking={blocking.length > 0 || undefined}>
      <h3>{tx('演唱性')}</h3>
      {tracks.map(({ trackId, warnings }) => (
        <div key={trackId} data-track={trackId}>
          <strong>{project.mirror.getRow('tracks', trackId)?.name ?? trackId}</strong>
          <ul className="mu-br-remarks">
            {warnings.map((warning) => (
              <Remark
                key={`${warning.code} ${warning.message}`}
                {...warning}
                block={isBlocking(warning.code, blocking)}
              />
            ))}
          </ul>
        </div>
      ))}
    </section>
  );
}

/**
 * The texts are functions so that `tx` runs when the card is drawn and not once when the module
 * loads. An error without an entry here is shown as its raw code.
 */
const SEED_ERRORS: Record<string, () => string> = {
  no_analysis: () => tx('这个文件夹里没有 analysis.json'),
  too_large: () => tx('文件太大'),
  bad_json: () => tx('文件不是有效的 JSON'),
  seed: () => tx('引擎读不懂这份分析'),
};

/** What a reference song has brought into the brief. */
export function SeedCard() {
  const seed = useBriefStore((brief) => brief.seed);
  if (!seed) return null;
  // A seed is either an error or a result, told apart by this key. The lists taken out below exist
  // only on the result.
  if ('error' in seed)
    return (
      <p className="mu-dl-warn" role="alert">
        {SEED_ERRORS[seed.error]?.() ?? seed.error}
      </p>
    );
  const { name, contradictions, unmapped, notes } = seed;
  return (
    <section className="mu-br-card" data-sec="seed">
      <h3>
        {tx('参考曲种子')} <small>{name}</small>
      </h3>
      {contradictions.length > 0 && (
        <ul className="mu-br-remarks">
          {contradictions.map(({ field, note }) => (
            <li key={`${field} ${note}`}>
              {field} <em>{note}</em>
            </li>
          ))}
        </ul>
      )}
      {notes.map((note) => (
        <p key={note} className="mu-dl-note">
          {note}
        </p>
      ))}
      {unmapped.length > 0 && (
        <details>
          <summary>{tx('没映射的 {n} 项', { n: unmapped.length })}</summary>
          <ul className="mu-br-remarks">
            {unmapped.map(({ from, reason }) => (
              <li key={from}>
                {from} <em>{reason}</em>
              </li>
            ))}
          </ul>
        </details>
      )}
    </section>
  );
}

/** The brief as the agents of a stage read it. */
export function BriefViewCard() {
  const read = useBriefStore((brief) => brief.read);
  const view = useBriefStore((brief) => brief.view);
  // Null or undefined until a stage is picked. The select then falls back to the agents' current
  // stage, and to `blueprint` if there is none.
  const chosen = useBriefStore((brief) => brief.viewStage);
  const current = useProducePanel((panel) => panel.orch?.stage);
  const hasBrief = read?.hasBrief === true;
  // Used only as a dependency of the effect, so that a new revision loads the text again although
  // `hasBrief` stays true.
  const rev = read?.briefRev;
  // biome-ignore lint/correctness/useExhaustiveDependencies: a new revision is another text.
  useEffect(() => {
    // The check sits inside the effect because hooks must run before the early return below.
    // `chosen` is not a dependency, since the select loads the picked stage itself.
    if (hasBrief) void loadBriefView();
  }, [hasBrief, rev, current]);
  if (!hasBrief) return null;
  return (
    <details className="mu-br-card" data-sec="view">
      <summary>{tx('这一阶段的 AI 看到的方案')}</summary>
      <select
        className="mu-mx-select"
        aria-label={tx('阶段')}
        value={chosen ?? current ?? 'blueprint'}
        onChange={(event) => void loadBriefView(event.target.value as StageName)}
      >
        {stageOptions().map(([stage, label]) => (
          <option key={stage} value={stage}>
            {label}
          </option>
        ))}
      </select>
      <pre>{view?.text || '—'}</pre>
    </details>
  );
}
