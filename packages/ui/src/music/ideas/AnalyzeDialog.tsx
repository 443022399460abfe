/*
 * Collects the options for an audio analysis, runs the engine tool and shows what it found. The
 * dialog's state holds the chosen files and options, with null for those that are switched off,
 * and `analyze` builds one request from it. `useToolRun` supplies progress, failure and
 * cancelling. A successful reply is kept as it came, and `Results` reads it through the two reader
 * functions at each render. The separation settings come from the shared audio tools state, to
 * which this dialog adds only the mode.
 */
import './ideas.css';
import { percentText, tx } from '@lumivane/core/i18n';
import type { ProjectClient } from '@lumivane/tessik-client/client';
import { useEffect, useState } from 'react';
import { useAppStore } from '../../frame/app/index.ts';
import { sectionLabel } from '../arrange/ruler/labels.ts';
import {
  DialogNumberField,
  DialogSelectField,
  ExportPathLine,
  FilesField,
  fileName,
  MusicDialog,
  ToolProgress,
  useToolRun,
} from '../dialogs/index.ts';
import { listSepModels, loadSepDirs, refillSepPicks } from '../separation/registry.ts';
import { canEditProject, useMissingCapability } from '../session/index.ts';
import { useArrangeView, useAudioTools } from '../state/index.ts';
import {
  analysisSeparation,
  analyzeAudioRequest,
  guessStemRole,
  readAnalysisMusic,
  readAnalysisOutputs,
} from './analysis.ts';

/**
 * How the sound is taken apart before the analysis. Where null is allowed, it means no separation.
 */
type Mode = 'stems' | 'karaoke' | 'deverb';

/**
 * Takes a share of one: 0.876 is shown as 88 percent.
 */
const percent = (share: number) => percentText(Math.round(share * 100));

/**
 * Shows a reply section by section, leaving out what it doesn't contain. Only tempo and key have a
 * text for when nothing was recognised.
 */
function Results({ reply }: { reply: unknown }) {
  const { tempo, key, arc, form, groove } = readAnalysisMusic(reply);
  // `kept` is the groove template named in the reply, renamed because `groove` already holds the
  // measured swing.
  const { midi, placed, subtitles, groove: kept, warnings, separated, stems } = readAnalysisOutputs(reply);
  // A row with a false, null or empty text isn't rendered. Comparing `separated` with null lets a
  // count of 0 still appear. The tempo is rounded to one decimal, so 120.04 reads 120.
  const facts: [string, string | false | null][] = [
    [tx('曲速'), tempo ? `${Math.round(tempo.bpm * 10) / 10} BPM · ${percent(tempo.confidence)}` : tx('听不出')],
    [tx('调'), key ? `${key.name} · ${percent(key.confidence)}` : tx('听不出')],
    [tx('摇摆⟨音乐⟩'), groove && percentText(Math.round(groove.swingPercent))],
    [tx('分轨'), separated !== null && tx('{n} 个茎', { n: separated })],
    [tx('歌词'), subtitles && tx('{n} 行字幕', { n: subtitles.lines })],
  ];
  // Bars are drawn relative to the loudest one: energies of 0.2 and 0.5 become 40 and 100 percent
  // high. The tiny floor avoids dividing by zero when every bar is silent.
  const loudest = Math.max(1e-9, ...(arc?.energies ?? []));
  return (
    <section className="mu-id-result" aria-label={tx('结果')}>
      <dl className="mu-mx-facts">
        {facts.map(
          ([name, text]) =>
            text && (
              <div key={name}>
                <dt>{name}</dt>
                <dd>{text}</dd>
              </div>
            ),
        )}
      </dl>
      {tempo?.ambiguous && <p className="mu-dl-note">{tx('速度也可能是一半或两倍。')}</p>}
      {arc && arc.energies.length > 1 && (
        <div className="mu-id-arc" role="img" aria-label={tx('每小节的能量')}>
          {arc.energies.map((energy, bar) => (
            <i key={bar} style={{ height: percent(energy / loudest) }} title={tx('第 {n} 小节', { n: bar + 1 })} />
          ))}
        </div>
      )}
      {form.length > 0 && (
        <ul className="mu-dl-list">
          {form.map((part) => (
            <li key={part.index}>
              <span>{[part.label, sectionLabel(part.role)].filter(Boolean).join(' · ')}</span>
              <span>{tx('第 {a}–{b} 小节', { a: part.startBar, b: part.endBar })}</span>
            </li>
          ))}
        </ul>
      )}
      {stems.length > 0 && (
        <ul className="mu-dl-list" aria-label={tx('分轨')}>
          {stems.map(({ role, path, noteCount }) => (
            <li key={path} title={path}>
              <span>{role}</span>
              <span>{tx('{n} 个音', { n: noteCount })}</span>
            </li>
          ))}
        </ul>
      )}
      {warnings.map((text) => (
        <p key={text} className="mu-dl-warn">
          {text}
        </p>
      ))}
      {placed.map(({ trackId, name, noteCount }) => (
        <p key={trackId} className="mu-dl-note">
          {tx('新轨道「{name}」：{n} 个音', { name, n: noteCount })}
        </p>
      ))}
      {kept && <p className="mu-dl-note">{tx('律动模板「{name}」可以在动机里套用了', { name: kept.id })}</p>}
      {midi && <ExportPathLine path={midi.path} />}
    </section>
  );
}

/** Whether the sound is taken apart first, and how. The models are those of the dialog for that. */
function SeparateFirst({ mode, onChange }: { mode: Mode | null; onChange: (mode: Mode | null) => void }) {
  const { sepForm, regBusy } = useAudioTools();
  const isOn = mode !== null;
  // Depends on whether separation is on, not on the mode, so changing from one mode to another
  // doesn't list the models again.
  useEffect(() => {
    if (!isOn) return;
    loadSepDirs();
    // The picks are refilled only once the list has arrived; until then the form may lack a usable
    // model.
    void listSepModels({ remembered: true }).then(refillSepPicks);
  }, [isOn]);
  // Null from `analysisSeparation` means that the form gives no usable separation for this mode.
  // The user is then told either that a scan is running or that there is no model.
  const hasModels = isOn && analysisSeparation({ ...sepForm, mode }) !== null;
  return (
    <>
      <label className="mu-dl-check">
        <input type="checkbox" checked={isOn} onChange={({ target }) => onChange(target.checked ? 'stems' : null)} />
        {tx('先分离再转谱')} <small>{tx('用「源分离」里选好的模型')}</small>
      </label>
      {isOn && (
        <DialogSelectField
          label={tx('分离方式')}
          value={mode}
          options={[
            ['stems', tx('分轨')],
            ['karaoke', tx('去和声')],
            ['deverb', tx('去混响')],
          ]}
          onChange={(next) => onChange(next as Mode)}
        />
      )}
      {isOn && !hasModels && <p className="mu-dl-warn">{regBusy ? tx('正在扫描模型…') : tx('还没有可用的分离模型')}</p>}
    </>
  );
}

/** Lets the engine listen to a finished piece of music. */
export function AnalyzeDialog({ project, onClose }: { project: ProjectClient; onClose: () => void }) {
  const selected = useArrangeView((view) => view.selClips);
  // Starts with the source of the first selected clip that has an `audioClips` row; other selected
  // ids are passed over. This runs on mount only, so a later change of selection leaves the chosen
  // file alone.
  const [files, setFiles] = useState<string[]>(() => {
    const clip = [...selected].flatMap((id) => project.mirror.getRow('audioClips', id) ?? [])[0];
    return clip ? [clip.source.path] : [];
  });
  const [subtitlePaths, setSubtitles] = useState<string[]>([]);
  // The path identifies an entry. When the files are picked again, a path that was there before
  // keeps its typed role, and a new one gets a guess from its name.
  const [stems, setStems] = useState<{ role: string; path: string }[]>([]);
  // The target of the MIDI export. Ticking the box asks for a path, and if none comes back this
  // stays null and the box stays unticked.
  const [midiPath, setMidi] = useState<string | null>(null);
  const [toTracks, setToTracks] = useState(false);
  // Kept when `toTracks` is switched off, but sent only while it is on. The field ignores an empty
  // entry and rounds down, so 2.7 becomes 2.
  const [startBar, setStartBar] = useState(1);
  // Null while no template is to be registered. Ticking the box suggests a name guessed from the
  // audio file, and unticking it discards both name and `replace`.
  const [groove, setGroove] = useState<{ id: string; replace: boolean } | null>(null);
  const [separation, setSeparation] = useState<Mode | null>(null);
  const { sepForm } = useAudioTools();
  // Without this capability the separation controls are hidden and the request leaves separation
  // out.
  const canSeparate = useMissingCapability('separation') === null;
  // Replaced only by the next successful run, so a failed or cancelled one leaves the earlier
  // results in view.
  const [reply, setReply] = useState<unknown>(null);
  // Depends on the platform. Where it offers no `pickSave`, the MIDI box is disabled.
  const deliver = useAppStore((app) => app.platform?.music?.deliver);
  const { run, progress, failure, cancel } = useToolRun('tessik_analyze_audio');
  // Undefined while no file is chosen, which keeps the analyse button disabled.
  const [audioPath] = files;
  const busy = progress !== null;
  const analyze = async () => {
    // Spreading false or null adds nothing, so an option that is off is missing from the request
    // instead of being sent empty. With `toTracks` on and bar 5, the request carries `toTracks: {
    // startBar: 5 }`. `mode` comes after `sepForm` so that the choice made here overrides any mode
    // in the shared form.
    const found = await run(
      analyzeAudioRequest(audioPath, {
        subtitlePaths,
        stems,
        ...(midiPath && { midiPath }),
        ...(toTracks && { toTracks: { startBar } }),
        ...(groove && { groove }),
        ...(separation && canSeparate && { separate: { ...sepForm, mode: separation } }),
      }),
    );
    // `run` gives undefined after a failure, a cancel without a result, or when a newer run has
    // taken over.
    if (found) setReply(found);
  };
  // The analyse button is disabled while a run is going, so a second one can't be started over it
  // from here. Cancel only aborts; `progress` is cleared once the tool call has returned.
  const foot = (
    <>
      {busy && (
        <button type="button" className="btn s" onClick={cancel}>
          {tx('取消')}
        </button>
      )}
      <button type="button" className="btn p" disabled={!audioPath || busy} onClick={() => void analyze()}>
        {tx('分析')}
      </button>
    </>
  );
  // The fields stay editable during a run. The request was built when it started, so changes made
  // meanwhile count for the next run only.
  return (
    <MusicDialog title={tx('分析音频')} name="analyze" onClose={onClose} foot={foot}>
      <FilesField label={tx('音频')} kind="audio" pick={tx('选择音频…')} paths={files} single onChange={setFiles} />
      <FilesField
        label={tx('歌词')}
        kind="subtitle"
        pick={tx('选择字幕…')}
        paths={subtitlePaths}
        onChange={setSubtitles}
      />
      <FilesField
        label={tx('分轨（一个文件一个声部）')}
        kind="wav"
        pick={tx('选择分轨…')}
        paths={stems.map(({ path }) => path)}
        onChange={(paths) =>
          setStems(paths.map((path) => stems.find((one) => one.path === path) ?? { path, role: guessStemRole(path) }))
        }
      />
      {stems.map(({ path, role }) => (
        <label key={path} className="mu-dl-field">
          <span>{fileName(path)}</span>
          <input
            className="mu-mx-text"
            aria-label={tx('声部')}
            value={role}
            onChange={({ target }) =>
              setStems(stems.map((one) => (one.path === path ? { path, role: target.value } : one)))
            }
          />
        </label>
      ))}
      <label className="mu-dl-check">
        <input
          type="checkbox"
          checked={midiPath !== null}
          disabled={!deliver?.pickSave}
          onChange={async ({ target: { checked } }) =>
            setMidi(checked ? ((await deliver?.pickSave?.('midi', audioPath)) ?? null) : null)
          }
        />
        {tx('导出 MIDI')}
        {midiPath && <small title={midiPath}>{fileName(midiPath)}</small>}
      </label>
      <label className="mu-dl-check">
        <input
          type="checkbox"
          checked={toTracks}
          disabled={!canEditProject()}
          onChange={({ target }) => setToTracks(target.checked)}
        />
        {tx('转成工程轨')}
      </label>
      {toTracks && (
        <DialogNumberField
          label={tx('起点小节')}
          value={startBar}
          min={1}
          onChange={(bar) => bar !== null && setStartBar(Math.floor(bar))}
        />
      )}
      <label className="mu-dl-check">
        <input
          type="checkbox"
          checked={groove !== null}
          disabled={!canEditProject()}
          onChange={({ target: { checked } }) =>
            setGroove(checked ? { id: audioPath ? guessStemRole(audioPath) : '', replace: false } : null)
          }
        />
        {tx('注册为律动模板')}
      </label>
      {groove && (
        <label className="mu-dl-field">
          <span>{tx('律动模板名')}</span>
          <input
            className="mu-mx-text"
            value={groove.id}
            onChange={({ target }) => setGroove({ ...groove, id: target.value })}
          />
        </label>
      )}
      {groove && (
        <label className="mu-dl-check">
          <input
            type="checkbox"
            checked={groove.replace}
            onChange={({ target }) => setGroove({ ...groove, replace: target.checked })}
          />
          {tx('同名的覆盖')}
        </label>
      )}
      {canSeparate && <SeparateFirst mode={separation} onChange={setSeparation} />}
      <ToolProgress progress={progress} failure={failure} />
      {reply !== null && <Results reply={reply} />}
    </MusicDialog>
  );
}
