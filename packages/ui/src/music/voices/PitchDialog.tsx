/*
 * Sets up a pitch correction for a track or one of its clips, runs it as a tool and shows what
 * came back. The same path serves the trial and the real run; they differ in the `dryRun` flag,
 * which is stored with the reply because the result reads differently for each. A finished real
 * run can be undone from the result, as long as the project is still at the version the reply
 * named.
 */
import { percentText, tx } from '@lumivane/core/i18n';
import { pitchName } from '@lumivane/core/music';
import type { ProjectClient } from '@lumivane/tessik-client/client';
import { useState, useSyncExternalStore } from 'react';
import { DialogNumberField, DialogSelectField, MusicDialog, ToolProgress, useToolRun } from '../dialogs/index.ts';
import { canRunMusicTools, reportMusicError } from '../session/index.ts';
import type { DialogRecord } from '../state/index.ts';
import { IssueList } from './IssueList.tsx';
import { readIssues } from './issues.ts';
import { fieldsOf, numberOf } from './reading.ts';
import { type CorrectionSettings, pitchCorrectionArgs, readKeyCandidates, type ScaleChoice } from './tune.ts';

/**
 * Pairs the scale id that goes into the request with its label. Labels are functions, so `tx` runs
 * when the dialog is drawn and not when the module loads.
 */
const SCALES: readonly (readonly [string, () => string])[] = [
  ['major', () => tx('大调')],
  ['minor', () => tx('自然小调')],
  ['harmonic_minor', () => tx('和声小调')],
  ['dorian', () => tx('多利亚')],
  ['mixolydian', () => tx('混合利底亚')],
  ['major_pentatonic', () => tx('大调五声')],
  ['minor_pentatonic', () => tx('小调五声')],
];

/**
 * Reasons for an uncertain key, by code. A code without an entry is shown as it is.
 */
const DOUBTS: Record<string, () => string> = {
  few_notes: () => tx('音太少'),
  few_pitch_classes: () => tx('音级太少'),
  many_outside: () => tx('调外音多'),
  close_call: () => tx('两个调分不开'),
};

/**
 * How the detected key compares with the one of the blueprint. Unlike with the doubts, a code
 * without an entry leaves the remark out.
 */
const AGREEMENTS: Record<string, () => string> = {
  same: () => tx('一致'),
  relative: () => tx('关系调'),
  different: () => tx('不一致'),
};

/**
 * What a run gave, together with the two things asked for that the reply is judged against.
 */
interface Outcome {
  reply: Record<string, unknown>;
  dryRun: boolean;
  /** The notes were to follow a written part. */
  byScore: boolean;
}

/**
 * The order of the checks matters. If a score was asked for and the reply says "detect", the
 * second line reports the fallback; were the last line tested first, the user would not learn that
 * the score was not used. Returns null where there is nothing to tell.
 */
function methodText({ reply: { by }, byScore }: Outcome): string | null {
  if (by === 'score') return tx('这次按谱面修');
  if (byScore) return tx('谱面对不上，已回落到识别结果');
  return by === 'detect' ? tx('这次按识别结果修') : null;
}

/**
 * Reads the loose fields of the reply afresh at each render. For a trial the count is of notes
 * that would change, for a real run of notes that did.
 */
function Result({ project, outcome }: { project: ProjectClient; outcome: Outcome }) {
  const { reply, dryRun } = outcome;
  // The dialog keys this component by the reply's version, so a reply with another version starts
  // again with `undone` false.
  const [undone, setUndone] = useState(false);
  // A reply without a usable count is taken as zero, which also hides the undo button and the
  // method.
  const n = numberOf(reply.changed) ?? 0;
  const method = methodText(outcome);
  // A confident result shows the first candidate's name alone. Otherwise up to two are listed with
  // their shares, so 0.52 and 0.48 read as 52% and 48%.
  const { rows, confident, doubts, blueprint } = readKeyCandidates(reply);
  // Where it doubts, both keys between which it does.
  const keys = confident
    ? [rows[0]?.name]
    : rows.slice(0, 2).map(({ name, share }) => `${name} ${percentText(Math.round(share * 100))}`);
  // Whoever has edited since would lose that instead.
  const version = useSyncExternalStore(project.mirror.subscribe, () => project.version);
  // Undo takes back the latest change of the project, so it is offered only while the version
  // equals that of the reply.
  const canUndo = !dryRun && !undone && n > 0 && version === numberOf(reply.version);
  // Marks the batch as undone before waiting, which removes the button and prevents a second click
  // from undoing something older. A failure brings the button back and is reported.
  const undo = async () => {
    setUndone(true);
    await project.undo('human').catch((error) => {
      setUndone(false);
      reportMusicError(error);
    });
  };
  return (
    <section className="mu-dl-sec" data-sec="result" aria-live="polite">
      <p>
        {undone ? tx('已撤销') : dryRun ? tx('会改 {n} 个音', { n }) : tx('改了 {n} 个音', { n })}{' '}
        {canUndo && (
          <button type="button" className="btn s sm" onClick={() => void undo()}>
            {tx('撤销这一批')}
          </button>
        )}
      </p>
      {method && n > 0 && <p className="mu-dl-note">{method}</p>}
      {rows.length > 0 && (
        <p className="mu-dl-note" data-k="key">
          {tx('听起来是 {key}', { key: keys.join(' / ') })} · {confident ? tx('可信') : tx('不可信')}
          {doubts.length > 0 &&
            tx('（{text}）', { text: doubts.map((code) => DOUBTS[code]?.() ?? code).join(tx('、')) })}
          {blueprint && ` · ${tx('蓝图里是 {key}', { key: blueprint.key })}`}
          {blueprint &&
            AGREEMENTS[blueprint.agreement] &&
            tx('（{text}）', { text: AGREEMENTS[blueprint.agreement]() })}
        </p>
      )}
      <IssueList issues={readIssues(reply.issues)} />
    </section>
  );
}

/** Puts the notes of a recorded voice right. */
export function PitchDialog(props: { project: ProjectClient; dialog: DialogRecord; onClose: () => void }) {
  const { project, dialog, onClose } = props;
  const trackId = String(dialog.trackId);
  // Null when the dialog was opened without a clip.
  const clipId = typeof dialog.clipId === 'string' ? dialog.clipId : null;
  const { mirror } = project;
  // Tracks that can serve as the written part: not audio, and with at least one clip. They keep
  // the track order, and the first is the one used until the user picks another.
  const scores = mirror.trackOrder().flatMap((id) => {
    const track = mirror.getRow('tracks', id);
    return track && track.kind !== 'audio' && mirror.clipIdsOfTrack(id).length > 0 ? [track] : [];
  });
  // `root` runs from 0 to 11 in semitones, and matters with `scale` only when `by` is "key". A
  // null `scoreTrackId` means that no track was picked yet.
  const [choice, setChoice] = useState<ScaleChoice>({ by: 'auto', root: 0, scale: 'major', scoreTrackId: null });
  const [settings, setSettings] = useState<CorrectionSettings>({
    strength: 100,
    transitionMs: 20,
    keepVibrato: 100,
    minNoteMs: 80,
  });
  const [ignoreBlueprint, setIgnore] = useState(false);
  const [outcome, setOutcome] = useState<Outcome | null>(null);
  const { run, progress, failure, cancel } = useToolRun('tessik_correct_pitch');
  const busy = progress !== null;
  const start = async (dryRun: boolean) => {
    // Must use the same fallback as the select field, or the run would follow another track than
    // the one shown. Any other choice than the score clears the id, even if a track was picked
    // before.
    const scoreTrackId = choice.by === 'score' ? (choice.scoreTrackId ?? scores[0]?.id ?? null) : null;
    const args = pitchCorrectionArgs(trackId, clipId, { ...choice, scoreTrackId }, settings, {
      dryRun,
      ignoreBlueprint,
    });
    const reply = await run(args);
    // Without a reply the earlier result stays. `choice` is the one from when the run started, so
    // changing the field meanwhile does not alter how the result is read.
    if (reply) setOutcome({ reply: fieldsOf(reply), dryRun, byScore: choice.by === 'score' });
  };
  // An emptied field gives null, which is dropped, so a setting always holds a number.
  const field = (name: keyof CorrectionSettings, label: string, unit: string, max: number) => (
    <DialogNumberField
      f={name}
      label={label}
      unit={unit}
      value={settings[name]}
      min={0}
      max={max}
      onChange={(value) => value !== null && setSettings({ ...settings, [name]: value })}
    />
  );
  const disabled = busy || !canRunMusicTools();
  return (
    <MusicDialog
      name="pitch"
      title={`${tx('自动修音')} · ${mirror.getRow('tracks', trackId)?.name ?? trackId}`}
      onClose={onClose}
      foot={
        <>
          {busy && (
            <button type="button" className="btn s" onClick={cancel}>
              {tx('取消')}
            </button>
          )}
          <button type="button" className="btn s" disabled={disabled} onClick={() => void start(true)}>
            {tx('先看看')}
          </button>
          <button type="button" className="btn p" disabled={disabled} onClick={() => void start(false)}>
            {tx('应用')}
          </button>
        </>
      }
    >
      <DialogSelectField
        f="scale"
        label={tx('音阶')}
        value={choice.by}
        options={[
          ['auto', tx('自动')],
          ['detect', tx('按识别结果')],
          ...(scores.length > 0 ? [['score', tx('按谱面')] as const] : []),
          ['chromatic', tx('半音阶')],
          ['key', tx('指定调')],
        ]}
        onChange={(by) => setChoice({ ...choice, by })}
      />
      {choice.by === 'key' && (
        <>
          <DialogSelectField
            label={tx('主音')}
            value={choice.root}
            options={Array.from({ length: 12 }, (_, root) => [root, pitchName(60 + root).slice(0, -1)])}
            onChange={(root) => setChoice({ ...choice, root })}
          />
          <DialogSelectField
            label={tx('调式')}
            value={choice.scale}
            options={SCALES.map(([scale, label]) => [scale, label()])}
            onChange={(scale) => setChoice({ ...choice, scale })}
          />
        </>
      )}
      {choice.by === 'score' && (
        <DialogSelectField
          label={tx('谱面')}
          value={choice.scoreTrackId ?? scores[0]?.id ?? ''}
          options={scores.map(({ id, name }) => [id, name])}
          onChange={(scoreTrackId) => setChoice({ ...choice, scoreTrackId })}
        />
      )}
      {field('strength', tx('强度'), '%', 100)}
      {field('transitionMs', tx('过渡'), 'ms', 50)}
      {field('keepVibrato', tx('保留颤音'), '%', 100)}
      {field('minNoteMs', tx('忽略短音'), 'ms', 300)}
      {(choice.by === 'auto' || choice.by === 'detect') && (
        <label className="mu-dl-check">
          <input type="checkbox" checked={ignoreBlueprint} onChange={({ target }) => setIgnore(target.checked)} />
          {tx('不参考蓝图')}
        </label>
      )}
      <ToolProgress progress={progress} failure={failure} />
      {outcome && <Result key={String(outcome.reply.version)} project={project} outcome={outcome} />}
    </MusicDialog>
  );
}
