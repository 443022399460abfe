import './ideas.css';
import { tx } from '@lumivane/core/i18n';
import type { ProjectClient } from '@lumivane/tessik-client/client';
import { useState } from 'react';
import {
  DialogNumberField,
  DialogSelectField,
  ExportPathLine,
  MusicDialog,
  ToolProgress,
  useToolRun,
} from '../dialogs/index.ts';
import { useArrangeView } from '../state/index.ts';
import { FilesField } from './FilesField.tsx';

/** Another speed or another pitch for a sound file; the old file stays as it is. */
export function AudioToolDialog({ project, onClose }: { project: ProjectClient; onClose: () => void }) {
  const selected = useArrangeView((view) => view.selClips);
  const [inputs, setInputs] = useState<string[]>(() => {
    const clip = [...selected].flatMap((id) => project.mirror.getRow('audioClips', id) ?? [])[0];
    return clip ? [clip.source.path] : [];
  });
  const [tool, setTool] = useState<'time_stretch' | 'change_pitch'>('time_stretch');
  const [rate, setRate] = useState(1.25);
  const [semitones, setSemitones] = useState(2);
  const [timeCorrection, setTimeCorrection] = useState(true);
  const [written, setWritten] = useState('');
  const { run, progress, cancel } = useToolRun<{ path: string }>('tessik_audio_tool');
  const busy = progress !== null;
  const process = async () => {
    const change = tool === 'time_stretch' ? { rate } : { semitones, timeCorrection };
    const reply = await run({ tool, inputs, outputFormat: 'wav', ...change });
    if (reply) setWritten(reply.path);
  };
  const foot = (
    <>
      {busy && (
        <button type="button" className="btn s" onClick={cancel}>
          {tx('取消')}
        </button>
      )}
      <button type="button" className="btn p" disabled={inputs.length !== 1 || busy} onClick={() => void process()}>
        {tx('处理')}
      </button>
    </>
  );
  return (
    <MusicDialog title={tx('音频工具')} name="audioTool" onClose={onClose} foot={foot}>
      <FilesField label={tx('音频')} kind="audio" pick={tx('选择音频…')} paths={inputs} single onChange={setInputs} />
      <DialogSelectField
        label={tx('工具')}
        value={tool}
        options={[
          ['time_stretch', tx('变速')],
          ['change_pitch', tx('变调')],
        ]}
        onChange={setTool}
      />
      {tool === 'time_stretch' ? (
        <DialogNumberField
          label={tx('倍率')}
          value={rate}
          min={0.25}
          max={4}
          unit="×"
          onChange={(value) => value !== null && setRate(value)}
        />
      ) : (
        <>
          <DialogNumberField
            label={tx('半音')}
            value={semitones}
            min={-24}
            max={24}
            onChange={(value) => value !== null && setSemitones(value)}
          />
          <label className="mu-dl-check">
            <input
              type="checkbox"
              checked={timeCorrection}
              onChange={({ target }) => setTimeCorrection(target.checked)}
            />
            {tx('保持时长')}
          </label>
        </>
      )}
      <ToolProgress progress={progress} />
      <ExportPathLine path={written} />
    </MusicDialog>
  );
}
