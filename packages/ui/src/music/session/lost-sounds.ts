import { tx } from '@lumivane/core/i18n';
import type { ProjectClient } from '@lumivane/tessik-client/client';
import { useAppStore } from '../../frame/app/index.ts';
import { currentProject } from './store.ts';

const NAMED = 3;

/** Names the recordings of a song that can't be heard, because their files are gone or unreadable. */
export async function tellLostSounds(project: ProjectClient): Promise<void> {
  if (!project.supports('peaks.audioClip')) return;
  const clips = new Map(project.mirror.list('audioClips').map((clip) => [clip.source.path, clip]));
  const lost: string[] = [];
  for (const [path, { id, lengthSamples }] of clips) {
    const range = { start: 0, end: lengthSamples, samplesPerPixel: lengthSamples };
    const tiles = await project.call('peaks.audioClip', { audioClip: id, ...range }).then(
      (answer) => answer.tiles,
      () => null,
    );
    if (currentProject() !== project) return;
    if (tiles?.length === 0) lost.push(path.replace(/^.*[/\\]/, ''));
  }
  if (lost.length === 0) return;
  const names = lost.slice(0, NAMED).join(tx('、')) + (lost.length > NAMED ? ' …' : '');
  useAppStore.getState().showToast(tx('有 {count} 个录音找不到了，放不出声音：{names}', { count: lost.length, names }));
}
