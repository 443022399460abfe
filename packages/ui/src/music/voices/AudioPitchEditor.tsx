/*
 * Shows the notes heard in a recording or a sung vocal track and lets the user correct them. The
 * selection in the stores decides the target; `useBlobs` loads its notes into the vocal editor
 * store, from which the toolbar and the notices read. The drawing is done by one `AudioPitchView`,
 * which `Body` creates on its canvases after mounting and hands to the toolbar, so that the
 * buttons call its methods. When there is no suitable target or the engine lacks an ability, a
 * sentence with the reason takes the place of the editor.
 */
import './voices.css';
import { tx } from '@lumivane/core/i18n';
import type { ProjectClient } from '@lumivane/tessik-client/client';
import { type ReactNode, useEffect, useRef, useState } from 'react';
import { PaletteProbes } from '../canvas/index.ts';
import { useRow, useTable } from '../mirror/index.ts';
import {
  canEditProject,
  isMusicReadOnly,
  runProjectTool,
  useMissingCapability,
  useMusicSession,
} from '../session/index.ts';
import { openMusicDialog, useArrangeView, useVocalEditor } from '../state/index.ts';
import { applySurgery, type BlobTarget, blobTarget, cancelBlobs, loadBlobs, targetKey } from './blobs.ts';
import { bindBlobKeys } from './keys.ts';
import { NoteSettings } from './NoteSettings.tsx';
import { fieldsOf, listOf, numberOf } from './reading.ts';
import { VcSlider } from './VcSlider.tsx';
import { AudioPitchView } from './view.ts';

/**
 * Splits at both kinds of slash, because the path may come from another system: `C:\a\b.wav` and
 * `/a/b.wav` both give `b.wav`.
 */
const fileName = (path: string) => path.split(/[/\\]/).at(-1) ?? path;

/** Reads the notes again when another recording is selected, and when anybody has changed this one. */
function useBlobs(project: ProjectClient, target: BlobTarget | null): void {
  const key = target ? targetKey(target) : '';
  // These three are compared by identity, so a changed clip is noticed when the mirror holds a new
  // value for one of them.
  const { tuning, noteMarks, timing } = target?.clip ?? {};
  // Serves as a dependency below, so that a changed connection loads the notes again.
  const conn = useMusicSession((session) => session.conn);
  // What the last run of the effect saw. It is a ref because updating it must not cause a render.
  const seen = useRef({ key, tuning, noteMarks, timing });
  // biome-ignore lint/correctness/useExhaustiveDependencies: an engine that has come back is asked again
  useEffect(() => {
    // The second argument of `loadBlobs` is true if the target is the same but its tuning, marks
    // or timing changed. Selecting another recording gives false even though these differ too, and
    // so does a mere change of connection.
    const before = seen.current;
    const isSame = before.tuning === tuning && before.noteMarks === noteMarks && before.timing === timing;
    // Has to come after the comparison, which needs the former values; `before` still points to
    // the old object.
    seen.current = { key, tuning, noteMarks, timing };
    void loadBlobs(project, before.key === key && !isSame);
  }, [project, key, tuning, noteMarks, timing, conn]);
}

function Tools({ project, target, view }: { project: ProjectClient; target: BlobTarget; view: AudioPitchView | null }) {
  const selected = useVocalEditor((editor) => editor.blobSel);
  const blobs = useVocalEditor((editor) => editor.blobs);
  const narrow = useVocalEditor((editor) => editor.narrow);
  const cutting = useVocalEditor((editor) => editor.cutting);
  const [showsSettings, setShowsSettings] = useState(false);
  // Holds null if the ability is there, and otherwise the reason, which becomes the tooltip of the
  // disabled button.
  const noCorrection = useMissingCapability('correctPitch');
  const noAligning = useMissingCapability('alignHarmony');
  // Without loaded notes there is nothing to edit, even in a writable project.
  const canEdit = canEditProject() && blobs !== null;
  // For tools that work on the selection. Cutting needs no selection and joining needs at least
  // two notes, so those buttons have conditions of their own.
  const disabled = !canEdit || selected.size === 0;
  const title = disabled ? tx('先选几个音') : undefined;
  const { clip, clips, track } = target;
  // The changes already made to notes, read defensively because `surgery` may be missing.
  const changes = listOf(fieldsOf(blobs?.surgery).blobs);
  // Empty while no notes are loaded, which also disables the sibilance slider.
  const hisses = new Set(blobs?.blobs.filter(({ kind }) => kind === 'sibilant').map(({ id }) => id));
  // One slider stands for all sibilants, so it shows the gain of the first changed one, or 0 if
  // none was changed. Committing passes an empty note list and a single `sibilanceDb`.
  const hissDb = numberOf(changes.find(({ id }) => hisses.has(String(id)))?.gainDb) ?? 0;
  // `clipId` is undefined for a target without a clip. The align button is shown with a clip
  // alone, so that dialog gets an id.
  const dialog = (kind: string) => openMusicDialog({ kind, trackId: track.id, clipId: clip?.id });
  return (
    <>
      <div className="mu-mx-bar-top" role="toolbar" aria-label={tx('录音的音')}>
        {clips.length > 1 && clip && (
          <select
            className="mu-mx-out"
            aria-label={tx('片段⟨音乐⟩')}
            value={clip.id}
            onChange={({ target: { value } }) => useVocalEditor.setState({ blobClip: value })}
          >
            {clips.map(({ id, source }, index) => (
              <option key={id} value={id}>
                {`${index + 1} · ${fileName(source.path)}`}
              </option>
            ))}
          </select>
        )}
        <button type="button" className="btn s sm" disabled={disabled} title={title} onClick={() => void view?.snap()}>
          {tx('吸到半音')}
        </button>
        <button type="button" className="btn s sm" disabled={disabled} title={title} onClick={() => void view?.reset()}>
          {tx('还原')}
        </button>
        {clip && (
          <>
            <button
              type="button"
              className="btn s sm"
              disabled={!canEdit}
              aria-pressed={cutting}
              title={tx('点一个音，就在那里切开')}
              onClick={() => useVocalEditor.setState({ cutting: !cutting })}
            >
              {tx('切分块')}
            </button>
            <button
              type="button"
              className="btn s sm"
              disabled={!canEdit || selected.size < 2}
              title={selected.size < 2 ? tx('先选相邻的几个音') : undefined}
              onClick={() => void view?.join()}
            >
              {tx('合并块')}
            </button>
          </>
        )}
        <button
          type="button"
          className="btn s sm"
          aria-expanded={showsSettings}
          onClick={() => setShowsSettings(!showsSettings)}
        >
          {tx('块参数')}
        </button>
        {!narrow && (
          <VcSlider
            k="sibilance"
            label={tx('齿音')}
            min={-24}
            max={6}
            step={1}
            value={hissDb}
            show={(value) => `${value} dB`}
            disabled={!canEdit || hisses.size === 0}
            onCommit={(sibilanceDb) => applySurgery(project, [], { sibilanceDb })}
          />
        )}
        <span className="mu-panel-gap" />
        {selected.size > 0 && <output>{tx('选中的 {n} 个', { n: selected.size })}</output>}
        {clip && (
          <button
            type="button"
            className="btn s sm"
            disabled={!canEdit || noAligning !== null}
            title={noAligning ?? undefined}
            onClick={() => dialog('align')}
          >
            {tx('和声对齐…')}
          </button>
        )}
        <button
          type="button"
          className="btn s sm"
          disabled={!canEdit || noCorrection !== null}
          title={noCorrection ?? undefined}
          onClick={() => dialog('pitch')}
        >
          {tx('自动修音…')}
        </button>
      </div>
      {showsSettings && view && blobs && <NoteSettings view={view} blobs={blobs} disabled={disabled} />}
    </>
  );
}

/** What is to be said instead of notes, or over none. */
function useNotice(project: ProjectClient, target: BlobTarget): ReactNode {
  // The order of the checks matters, as the first that applies wins: a missing recording, then a
  // clip made of several takes, then loading, failure, and finally what the loaded notes say.
  const { loading, heard, blobs, blobsError } = useVocalEditor();
  const [joining, setJoining] = useState(false);
  if (target.track.kind === 'audio' && !target.clip) return tx('这条轨还没有录音。录一段，或者把声音文件拖到轨上。');
  const { clip } = target;
  // Such a clip gets an offer to join its takes, whatever the state of loading, because its notes
  // can be edited once it is one recording.
  if (clip?.comp?.length)
    return (
      <>
        {tx('这个片段由几遍录音拼成。合成一段录音以后，就能逐个音修；听起来不变。')}
        <button
          type="button"
          className="btn s sm"
          disabled={joining || !canEditProject()}
          onClick={async () => {
            // Keeps the button disabled during the join, so that a second click does not start
            // another.
            setJoining(true);
            await runProjectTool('tessik_join_takes', { audioClipId: clip.id });
            setJoining(false);
          }}
        >
          {tx('合成一段录音')}
        </button>
      </>
    );
  // While `heard` is 0 the value is left undefined, which makes the browser show an indeterminate
  // bar instead of an empty one.
  if (loading)
    return (
      <>
        {tx('正在听这段录音…')}
        <progress className="mu-mx-progress" value={heard || undefined} max={1} aria-label={tx('进度')} />
        <button type="button" className="btn s sm" onClick={cancelBlobs}>
          {tx('取消')}
        </button>
      </>
    );
  // Trying again passes true, as a changed clip does in `useBlobs`.
  if (blobsError !== null)
    return (
      <>
        <span role="alert">{blobsError}</span>
        <button type="button" className="btn s sm" onClick={() => void loadBlobs(project, true)}>
          {tx('再听一次')}
        </button>
      </>
    );
  // Neither loading nor failed, yet no notes: this is explained in a read-only session and
  // otherwise left blank.
  if (!blobs) return isMusicReadOnly() ? tx('这里只能看，听不了录音。') : null;
  if (blobs.codes.includes('surgery.no_sound')) return tx('这条轨上还没有人声。');
  // A note without a `center` has no pitch to show. One note with a center is enough to drop the
  // notice.
  return blobs.blobs.some(({ center }) => center !== undefined) ? null : tx('这段录音里没听出唱的音。');
}

function Body({ project, target }: { project: ProjectClient; target: BlobTarget }) {
  const main = useRef<HTMLCanvasElement>(null);
  const names = useRef<HTMLCanvasElement>(null);
  const ruler = useRef<HTMLCanvasElement>(null);
  const playhead = useRef<HTMLDivElement>(null);
  const probes = useRef<HTMLElement>(null);
  // Null in the first render, as the canvases do not exist until then. `Tools` therefore has to
  // cope without a view.
  const [view, setView] = useState<AudioPitchView | null>(null);
  useEffect(() => {
    // The assertions hold because these elements are rendered unconditionally; the notice is laid
    // over the main canvas instead of replacing it. Making one of them conditional would break
    // this effect.
    const els = {
      main: main.current!,
      names: names.current!,
      ruler: ruler.current!,
      playhead: playhead.current!,
      probes: probes.current!,
    };
    const made = new AudioPitchView(els, project);
    setView(made);
    // Puts the view's `describe` on the section element itself, where code that has just the DOM
    // node can call it.
    Object.assign(els.probes, { describe: made.describe });
    const unbind = bindBlobKeys(made);
    // Keys are unbound before the view is disposed, so that no key press reaches a disposed view.
    // Setting the state to null then takes it away from the toolbar.
    return () => {
      unbind();
      made.dispose();
      setView(null);
    };
  }, [project]);
  const notice = useNotice(project, target);
  return (
    <>
      <Tools project={project} target={target} view={view} />
      <section
        ref={probes}
        className="mu-blob-body"
        aria-label={tx('录音的音')}
        // biome-ignore lint/a11y/noNoninteractiveTabindex: its notes are reached by the arrow keys
        tabIndex={0}
      >
        <PaletteProbes />
        <div className="mu-blob-corner" title={target.track.name}>
          {target.track.name}
        </div>
        <div>
          <canvas ref={ruler} role="img" aria-label={tx('标尺')} />
        </div>
        <div>
          <canvas ref={names} role="img" aria-label={tx('琴键')} />
        </div>
        <div className="mu-blob-main">
          <canvas ref={main} role="img" aria-label={tx('录音的音')} />
          <div ref={playhead} className="mu-roll-playhead" aria-hidden />
          {notice && <div className="mu-blob-notice">{notice}</div>}
        </div>
      </section>
    </>
  );
}

/** The notes that the engine hears in a recording, to be moved and put right. */
export function AudioPitchEditor({ project }: { project: ProjectClient }) {
  const selected = useArrangeView((view) => view.selTrack);
  // The results of these calls are unused. They subscribe the component to what may change the
  // target, so that `blobTarget` below is worked out again.
  useArrangeView((view) => view.selClips);
  useVocalEditor((editor) => editor.blobClip);
  useTable(project.mirror, 'audioClips');
  // With no track selected the empty id stands in, because a hook may not be skipped.
  useRow(project.mirror, 'tracks', selected ?? '');
  const target = blobTarget(project);
  const noBlobs = useMissingCapability('blobs');
  const noSinging = useMissingCapability('singing');
  // Called before any early decision, and with null too, since hooks must run in the same order in
  // each render.
  useBlobs(project, target);
  // `??=` keeps the first reason found: a missing ability to read notes outranks a missing
  // selection or singer.
  let why = noBlobs;
  if (!target) why ??= tx('选一条音频轨或人声轨');
  else if (target.track.kind === 'vocal' && noSinging)
    why ??= tx('{why}，所以这条人声轨没有声音可改。录下来的人声放在音频轨上，就能在这里修。', { why: noSinging });
  // The key is the kind of track, so going from an audio to a vocal track builds a new `Body` and
  // view. Going between two audio tracks keeps both and changes the target alone.
  return (
    <div className="mu-blob" data-keys="blobs">
      {why !== null || !target ? (
        <p className="mu-hint">{why}</p>
      ) : (
        <Body key={target.track.kind} project={project} target={target} />
      )}
    </div>
  );
}
