/*
 * Lets the user choose what goes along with a sync document, runs the export and lists the files
 * it wrote. The form and its action button are separate components, so options, progress and
 * result sit in one module-level store that both read. The busy flag lives in the produce panel's
 * store instead. The button starts `exportSync`, which takes the options as they are at that
 * moment and puts the files back for the form to show.
 */
import { tx } from '@lumivane/core/i18n';
import type { ProjectClient } from '@lumivane/tessik-client/client';
import { create } from 'zustand';
import { ExportAction } from '../deliver/ExportAction.tsx';
import { ExportPathLine } from '../dialogs/index.ts';
import { canRunMusicTools, currentProject, runProjectTool } from '../session/index.ts';
import { useProducePanel } from '../state/index.ts';
import { StreamSection } from './StreamSection.tsx';

interface SyncView {
  options: { wav: boolean; blender: boolean; notes: boolean; beats: boolean };
  progress: number;
  /** Of the song at `path`. */
  written: { path: string; files: { path: string; format: string }[] } | null;
}

const useSync = create<SyncView>()(() => ({
  options: { wav: true, blender: false, notes: true, beats: false },
  progress: 0,
  written: null,
}));

/**
 * Belongs to the latest run, so that the button can abort it. It isn't cleared at the end; the
 * next run replaces it.
 */
let running: AbortController | null = null;

async function exportSync(): Promise<void> {
  const project = currentProject();
  // A second run at the same time would replace `running`, and cancelling could no longer reach
  // the first.
  if (!project || useProducePanel.getState().syncBusy) return;
  const controller = new AbortController();
  running = controller;
  useProducePanel.setState({ syncBusy: true });
  // The old files go at once, so a run that gives no reply leaves no earlier result on show.
  useSync.setState({ progress: 0, written: null });
  const reply = await runProjectTool('tessik_export_sync', useSync.getState().options, {
    signal: controller.signal,
    onProgress: ({ fraction }) => useSync.setState({ progress: fraction }),
  });
  useProducePanel.setState({ syncBusy: false });
  // `project` was taken before the wait, so the files are filed under the song they came from even
  // if another one is open by now. The form compares this path with its own song.
  if (reply) useSync.setState({ written: { path: project.path, files: reply.files } });
}

/** For programs that edit films and animations. */
export function SyncTarget({ project }: { project: ProjectClient }) {
  const { options, written } = useSync();
  const choices: [key: keyof SyncView['options'], label: string, note: string][] = [
    ['wav', tx('带标记的 WAV'), tx('剪辑软件里看得到小节和段落')],
    ['blender', tx('Blender 关键帧'), tx('一个脚本，在 Blender 里运行一次')],
    ['notes', tx('带音符表'), tx('每条轨每个音符的时间、音高和力度')],
    ['beats', tx('标记到每一拍'), ''],
  ];
  return (
    <>
      <p className="mu-dl-note">{tx('一个 JSON 文件，用秒记下每小节、段落和速度。还可以加上：')}</p>
      <div className="mu-dl-group">
        {choices.map(([key, label, note]) => (
          <label key={key} className="mu-dl-check">
            <input
              type="checkbox"
              checked={options[key]}
              onChange={(event) => useSync.setState({ options: { ...options, [key]: event.target.checked } })}
            />
            <span>
              {label} <small>{note}</small>
            </span>
          </label>
        ))}
      </div>
      {written?.path === project.path && (
        <section data-sec="sync-result">
          {written.files.map(({ path }) => (
            <ExportPathLine key={path} path={path} />
          ))}
        </section>
      )}
      <StreamSection />
    </>
  );
}

export function SyncAction() {
  const busy = useProducePanel((panel) => panel.syncBusy);
  const progress = useSync((sync) => sync.progress);
  return (
    <ExportAction
      act="export-sync"
      label={tx('导出同步文档')}
      busy={busy}
      progress={progress}
      disabled={!canRunMusicTools()}
      onRun={() => void exportSync()}
      onCancel={() => running?.abort()}
    />
  );
}
