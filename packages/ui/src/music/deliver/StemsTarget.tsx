/*
 * Exports the song's tracks and buses as separate files and shows what came of it. The options,
 * the button in the dialog's foot and the running export meet in one module-level store, so a run
 * goes on and keeps its progress when the dialog closes. A run reads the options once at its
 * start, reports progress into the store, and leaves a result only if the same song is still open.
 */
import { tx } from '@lumivane/core/i18n';
import type { ProjectClient } from '@lumivane/tessik-client/client';
import { useEffect } from 'react';
import { create } from 'zustand';
import { ExportPathLine } from '../dialogs/index.ts';
import { canRunMusicTools, currentProject, useMissingCapability } from '../session/index.ts';
import { ExportAction } from './ExportAction.tsx';
import { exportStemFiles, type StemsRequest } from './stems.ts';

interface StemsView {
  /** Whose result it is. */
  path: string;
  tap: StemsRequest['tap'];
  withMasterFx: boolean;
  /**
   * Null means that no export is running. 0 is a run that has just begun, so test against null and
   * not for truth.
   */
  progress: number | null;
  written: { outDir: string; files: number; clipping: string[] } | null;
}

/**
 * The song's path starts empty and is filled in when the form first mounts.
 */
const useStems = create<StemsView>()(() => ({
  path: '',
  tap: 'post',
  withMasterFx: false,
  progress: null,
  written: null,
}));

/**
 * Kept outside the store because nothing is drawn from it; it stays set after a run, when aborting
 * has no further effect.
 */
let running: AbortController | null = null;

async function run(): Promise<void> {
  const controller = new AbortController();
  running = controller;
  // Remembered before the wait, to be compared with the open song afterwards.
  const project = currentProject();
  const { tap, withMasterFx } = useStems.getState();
  useStems.setState({ progress: 0, written: null });
  const done = await exportStemFiles(
    { tap, withMasterFx, strips: null },
    { signal: controller.signal, onProgress: ({ fraction }) => useStems.setState({ progress: fraction }) },
  );
  // Comes before the check below, so that the form is unlocked even when there is no result or the
  // song has changed.
  useStems.setState({ progress: null });
  if (!done || currentProject() !== project) return;
  const { outDir, reply } = done;
  const { files } = reply;
  // Keeps just the names of files that clip: stems/Bass.wav with clips set gives Bass.wav, and a
  // file without clips adds nothing.
  const clipping = files.flatMap(({ path, clips }) => (clips ? (path.split(/[\\/]/).at(-1) ?? path) : []));
  useStems.setState({ written: { outDir, files: files.length, clipping } });
}

export function StemsTarget({ project }: { project: ProjectClient }) {
  const { tap, withMasterFx, written, progress } = useStems();
  useEffect(() => {
    // Opening the dialog again for the same song keeps its last result; another song's path clears
    // it. The options carry over either way.
    if (useStems.getState().path !== project.path) useStems.setState({ path: project.path, written: null });
  }, [project]);
  const choice = (value: StemsRequest['tap'], label: string, note: string) => (
    <label className="mu-dl-check">
      <input type="radio" name="mu-dl-tap" checked={tap === value} onChange={() => useStems.setState({ tap: value })} />
      <span>
        {label} <small>{note}</small>
      </span>
    </label>
  );
  return (
    <>
      <p className="mu-dl-note">{tx('每条轨和总线各一个 24 位 WAV，一样长，放进别的软件也对得齐。')}</p>
      <fieldset className="mu-dl-group" disabled={progress !== null}>
        {choice('post', tx('推子后'), tx('带音量和声像，加起来就是混音'))}
        {choice('pre', tx('推子前'), tx('给别人重新混音'))}
        <label className="mu-dl-check">
          <input
            type="checkbox"
            checked={withMasterFx}
            onChange={(event) => useStems.setState({ withMasterFx: event.target.checked })}
          />
          {tx('带母带效果')}
        </label>
      </fieldset>
      {written && (
        <section data-sec="stems-result">
          <h3>{tx('已导出 {n} 个文件', { n: written.files })}</h3>
          <ExportPathLine path={written.outDir} />
          {written.clipping.length > 0 && (
            <p className="mu-dl-warn">
              {tx('有削波：{names}。把这些轨的音量调低再导出。', { names: written.clipping.join(tx('、')) })}
            </p>
          )}
        </section>
      )}
    </>
  );
}

export function StemsAction() {
  // The button needs a number, so null becomes 0 there, while busy is taken from the null test.
  const progress = useStems((stems) => stems.progress);
  const missing = useMissingCapability('stems');
  return (
    <ExportAction
      act="export-stems"
      label={tx('导出分轨')}
      busy={progress !== null}
      progress={progress ?? 0}
      disabled={!canRunMusicTools() || missing !== null}
      why={missing}
      onRun={() => void run()}
      onCancel={() => running?.abort()}
    />
  );
}
