/*
 * Lets the user pick one of four sound tools, set it up and run it. A single form object holds the
 * settings of all the tools at once, so switching tools keeps what was entered for the others. On
 * each render audioToolRequest turns the form into a request, and the process button stays
 * disabled while that gives nothing. A run's reply becomes the list of written paths at the
 * bottom, while progress and failure come from useToolRun.
 */
import { tx } from '@lumivane/core/i18n';
import { AUDIO_TOOLS, type AudioTool } from '@lumivane/core/music';
import type { ProjectClient } from '@lumivane/tessik-client/client';
import { useState } from 'react';
import {
  DialogNumberField,
  DialogSelectField,
  DialogTextField,
  ExportPathLine,
  FilesField,
  MusicDialog,
  ToolProgress,
  useToolRun,
} from '../dialogs/index.ts';
import { useArrangeView } from '../state/index.ts';
import { type AudioToolForm, audioToolRequest } from './audio-tool.ts';

const TOOLS = (): [AudioTool, string][] => [
  ['time_stretch', tx('变速')],
  ['change_pitch', tx('变调')],
  ['align', tx('对齐相减')],
  ['manual_ensemble', tx('手动合并')],
];

/**
 * Starting values for every tool, whichever is shown first. The inputs are left out because they
 * come from the selected clips when the dialog opens.
 */
const FRESH: Omit<AudioToolForm, 'inputs'> = {
  tool: 'time_stretch',
  out: '',
  outputFormat: 'wav',
  algorithm: 'average',
  wav: false,
  rate: 1.25,
  semitones: 2,
  timeCorrection: true,
  phaseOption: 'auto',
  matchSilence: false,
  specMatch: true,
  saveAligned: false,
};

interface FieldsProps {
  form: AudioToolForm;
  set: (change: Partial<AudioToolForm>) => void;
}

/**
 * The on/off fields of the form, narrowed so that check can read form[field] as a boolean and
 * write it back under the same key.
 */
type Flag = 'timeCorrection' | 'wav' | 'matchSilence' | 'specMatch' | 'saveAligned';

function Fields({ form, set }: FieldsProps) {
  const check = (field: Flag, label: string, title?: string) => (
    <label className="mu-dl-check" title={title}>
      <input type="checkbox" checked={form[field]} onChange={({ target }) => set({ [field]: target.checked })} />
      {label}
    </label>
  );
  switch (form.tool) {
    // The field can report null; that is dropped, so the form keeps its last number and rate is
    // never null.
    case 'time_stretch':
      return (
        <DialogNumberField
          label={tx('倍率')}
          value={form.rate}
          min={0.25}
          max={4}
          unit="×"
          onChange={(rate) => rate !== null && set({ rate })}
        />
      );
    case 'change_pitch':
      return (
        <>
          <DialogNumberField
            label={tx('半音')}
            value={form.semitones}
            min={-24}
            max={24}
            onChange={(semitones) => semitones !== null && set({ semitones })}
          />
          {check('timeCorrection', tx('保持时长'))}
        </>
      );
    // The waveform box is hidden for the average, but its flag stays in the form and shows up
    // again as it was.
    case 'manual_ensemble':
      return (
        <>
          <p className="mu-dl-note">{tx('把同一段录音的几个版本合成一个。')}</p>
          <DialogSelectField
            label={tx('取哪个')}
            value={form.algorithm}
            options={[
              ['average', tx('平均')],
              ['min', tx('最弱的')],
              ['max', tx('最强的')],
            ]}
            onChange={(algorithm) => set({ algorithm })}
          />
          {form.algorithm !== 'average' && check('wav', tx('按波形'), tx('不按每个频率，而按每个时刻来取'))}
        </>
      );
    // Reached by 'align', the one entry of TOOLS without a case of its own. The phase can be
    // chosen just while spectrum matching is off, and as FRESH turns matching on, that select is
    // hidden at first.
    default:
      return (
        <>
          <p className="mu-dl-note">
            {tx('从第一个文件里减去第二个：比如从整首里减去伴奏，留下人声。开头不齐、响度不同会自动对上。')}
          </p>
          {check('specMatch', tx('频谱匹配'), tx('每个频段分别对上响度和相位'))}
          {!form.specMatch && (
            <DialogSelectField
              label={tx('相位')}
              value={form.phaseOption}
              options={[
                ['auto', tx('自动')],
                ['keep', tx('不变')],
                ['invert', tx('反相')],
              ]}
              onChange={(phaseOption) => set({ phaseOption })}
            />
          )}
          {check('matchSilence', tx('静音段匹配'), tx('第一个文件没有声音的地方，结果也没有'))}
          {check('saveAligned', tx('另存对齐后的文件'))}
        </>
      );
  }
}

/** What can be done to sound files by themselves; the old ones stay as they are. */
export function AudioToolDialog({ project, onClose }: { project: ProjectClient; onClose: () => void }) {
  const selected = useArrangeView((view) => view.selClips);
  // The initializer runs once, on mount, so selecting other clips later leaves the inputs alone.
  const [form, setForm] = useState<AudioToolForm>(() => {
    // An id without a row in audioClips gives an empty array and drops out.
    const clips = [...selected].flatMap((id) => project.mirror.getRow('audioClips', id) ?? []);
    // One path at most is taken over: clips from a.wav and b.wav start the form with a.wav.
    return { ...FRESH, inputs: [...new Set(clips.map(({ source }) => source.path))].slice(0, 1) };
  });
  const [written, setWritten] = useState<string[]>([]);
  const { run, progress, failure, cancel } = useToolRun('tessik_audio_tool');
  // Merges into the newest state, not this render's form, so two changes made before a render both
  // survive.
  const set = (change: Partial<AudioToolForm>) => setForm((now) => ({ ...now, ...change }));
  const busy = progress !== null;
  const request = audioToolRequest(form);
  // Changing the tool does not shorten the inputs; more files than the new tool takes show a
  // warning instead.
  const { most } = AUDIO_TOOLS[form.tool];
  const process = async () => {
    const reply = request && (await run(request));
    // Without a reply the earlier list stays. A reply without alignedPath yields an empty string,
    // which the filter removes, leaving just the main path.
    if (reply) setWritten([reply.path, reply.alignedPath ?? ''].filter(Boolean));
  };
  const foot = (
    <>
      {busy && (
        <button type="button" className="btn s" onClick={cancel}>
          {tx('取消')}
        </button>
      )}
      <button type="button" className="btn p" disabled={!request || busy} onClick={() => void process()}>
        {tx('处理')}
      </button>
    </>
  );
  return (
    <MusicDialog title={tx('音频工具')} name="audioTool" onClose={onClose} foot={foot}>
      <DialogSelectField
        label={tx('工具⟨音乐⟩')}
        value={form.tool}
        options={TOOLS()}
        onChange={(tool) => set({ tool })}
      />
      <FilesField
        label={tx('音频')}
        kind="audio"
        pick={tx('选择音频…')}
        paths={form.inputs}
        single={most === 1}
        onChange={(inputs) => set({ inputs })}
      />
      {form.inputs.length > most && <p className="mu-dl-warn">{tx('最多 {n} 个文件', { n: most })}</p>}
      <Fields form={form} set={set} />
      <DialogTextField label={tx('存到')} value={form.out} placeholder="exports/" onChange={(out) => set({ out })} />
      <ToolProgress progress={progress} failure={failure} />
      {written.map((path) => (
        <ExportPathLine key={path} path={path} />
      ))}
    </MusicDialog>
  );
}
