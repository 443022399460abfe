import { tx } from '@lumivane/core/i18n';
import { DELIVERY_PRESETS, type DeliveryReport } from '@lumivane/core/music';
import { useAppStore } from '../../frame/app/index.ts';
import { currentProject, musicRequest, runProjectTool } from '../session/index.ts';
import { useDeliverView } from '../state/index.ts';
import { masterExportArgs } from './arguments.ts';
import { recordDiffusion } from './diffusion.ts';

let running: AbortController | null = null;

export const cancelMasterExport = (): void => running?.abort();

/** What a report was made from; a song or settings that have changed since give another text. */
export function deliveryMarker(): string {
  const { settings, metadata } = useDeliverView.getState();
  return `${currentProject()?.version} ${JSON.stringify(masterExportArgs(DELIVERY_PRESETS, settings, metadata))}`;
}

/** Sources that must be named, or looked at, before the song is released. */
function creditCount({ credits }: DeliveryReport): number {
  const samples = credits?.samples?.samples;
  return (credits?.refs?.length ?? 0) + (Array.isArray(samples) ? samples.length : 0);
}

/** Writes the master with the dialog's settings. It goes on when the dialog is closed. */
export async function deliverMaster(): Promise<void> {
  const project = currentProject();
  if (!project || useDeliverView.getState().exporting) return;
  const controller = new AbortController();
  const { signal } = controller;
  running = controller;
  const { settings, metadata } = useDeliverView.getState();
  const marker = deliveryMarker();
  useDeliverView.setState({ exporting: true, progress: 0, creditsPath: null });
  const args = masterExportArgs(DELIVERY_PRESETS, settings, metadata);
  const reply = await runProjectTool('tessik_export_master', args, {
    signal,
    onProgress: ({ fraction }) => useDeliverView.setState({ progress: fraction }),
  });
  running = null;
  recordDiffusion(reply);
  useDeliverView.setState({ exporting: false });
  // Another song's dialog shows nothing of this one.
  if (currentProject() !== project) return;
  useDeliverView.setState({ exported: reply ?? null, ...(reply && { report: reply, marker }) });
  if (!reply?.outDir) return;
  useAppStore.getState().showToast(tx('已导出 {n} 个文件', { n: reply.files?.length ?? 0 }));
  if (creditCount(reply) === 0) return;
  const path = `${reply.outDir.replace(/\/+$/, '')}/CREDITS.txt`;
  const written = await musicRequest<{ path?: string }>('export.credits', { path }, { quiet: true });
  if (written && currentProject() === project) useDeliverView.setState({ creditsPath: written.path ?? path });
}
