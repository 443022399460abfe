/*
 * Asks the engine which sounds of a song are missing and puts the answer into a single toast, or
 * shows none when nothing is lost. Given a track, it leaves out recordings and voices and tells
 * only of that track's instruments.
 */
import { tx } from '@lumivane/core/i18n';
import type { ProjectClient } from '@lumivane/tessik-client/client';
import { useAppStore } from '../../frame/app/index.ts';
import { currentProject } from './store.ts';

const NAMED = 3;

/**
 * Four names become the first three followed by an ellipsis; exactly three stand without it.
 */
const named = (names: string[]): string => names.slice(0, NAMED).join(tx('、')) + (names.length > NAMED ? ' …' : '');

/** Names what a song, or one track of it, can't play because its files are gone or unreadable. */
export async function tellLostSounds(project: ProjectClient, only?: string): Promise<void> {
  if (!project.supports('project.missing')) return;
  const { recordings, instruments, unmade = [], voices = [] } = await project.call('project.missing', {});
  // Another song may have been opened during the call, and the toast would then speak of the wrong
  // one.
  if (currentProject() !== project) return;
  const files = only === undefined ? recordings.map((path) => path.replace(/^.*[/\\]/, '')) : [];
  const isMeant = ({ track }: { track: string }) => only === undefined || track === only;
  const tracks = instruments.filter(isMeant).map(({ track }) => track);
  const silent = unmade.filter(isMeant);
  const kept = only === undefined ? voices.map(({ track, issue }) => `${track}${tx('：')}${issue.message}`) : [];
  // An empty group yields false and is filtered out, so no stray separators appear.
  const told = [
    files.length > 0 &&
      tx('有 {count} 个录音找不到了，放不出声音：{names}', { count: files.length, names: named(files) }),
    tracks.length > 0 && tx('这些轨的乐器或效果缺了文件，听起来会不一样：{names}', { names: named(tracks) }),
    silent.length > 0 &&
      tx('这些轨的乐器里有合成的波形（{sounds}），放不出声音：{names}', {
        sounds: named([...new Set(silent.flatMap(({ sounds }) => sounds))]),
        names: named(silent.map(({ track }) => track)),
      }),
    kept.length > 0 && kept.slice(0, NAMED).join(tx('；')),
  ].filter((text) => text !== false);
  if (told.length > 0) useAppStore.getState().showToast(told.join(tx('；')));
}
