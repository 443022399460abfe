/*
 * Turns the open song into plain text for the AI: title, version, tempo, meter, length, tracks and
 * the playhead's bar. All of it is read synchronously from the project's mirror and playhead, so
 * nothing is awaited. Whatever the functions in the exported set return is appended after these
 * lines.
 */
import { mt } from '@lumivane/core/i18n';
import { barAt, buildBarMap, PROJECT_ROW } from '@lumivane/core/music';
import { currentProject, useMusicSession } from './store.ts';

/** Each gives what its view shows now, for the AI conversation. */
export const musicContextLines = new Set<() => string | null | undefined>();

/** Names come from files of others: they stay one line each. */
const line = (text: string) => text.replace(/\s+/g, ' ').trim();

/**
 * A single item is shown bare; two or more each carry their bar, so 4/4 at bar 1 and 3/4 at bar 5
 * give `4/4@1 3/4@5`. An empty list gives empty text, which the meter below replaces with 4/4.
 */
function marked<T extends { bar: number }>(items: readonly T[], show: (item: T) => string): string {
  return items.map((item) => (items.length > 1 ? `${show(item)}@${item.bar}` : show(item))).join(' ');
}

/** What the open song looks like now, told to the AI with the user's message. */
export function musicContextText(): string | undefined {
  const project = currentProject();
  const row = project?.mirror.getRow('project', PROJECT_ROW);
  if (!project || !row) return undefined;
  const { metadata, timelineMap } = row;
  const changes = timelineMap.meterChanges ?? [];
  const meters = marked(changes, ({ numerator, denominator }) => `${numerator}/${denominator}`) || '4/4';
  const points = (timelineMap.tempoAutomation ?? []).map(({ position, bpm }) => ({ bar: position.bar, bpm }));
  const tempos = marked(points, ({ bpm }) => String(bpm));
  const bars = timelineMap.totalBars;
  // Keeps the song's track order; an id without a row is dropped.
  const tracks = project.mirror
    .trackOrder()
    .flatMap((id) => project.mirror.getRow('tracks', id) ?? [])
    .map(({ id, name, role, kind }) => `- ${id}: ${line(name)} (${line(role ?? '')}, ${kind})`);
  // A tick of 959.6 is looked up as 960, and -3 as 0.
  const { bar } = barAt(buildBarMap(timelineMap, metadata.ppq), Math.max(0, Math.round(project.playhead.read().tick)));
  const title = line(metadata.title || useMusicSession.getState().entry?.title || '');
  const { version } = project;
  const list = tracks.join('\n');
  const trackList = tracks.length > 0 ? mt(`：\n${list}`, `:\n${list}`) : mt('：还没有', ': none yet');
  const lines = [
    mt(
      '[用户在音乐模式里和你说话。工程现在的样子]',
      '[The user is talking to you from Music mode. The project right now]',
    ),
    mt(`工程：${title}（第 ${version} 版）`, `Project: ${title} (version ${version})`),
    mt(`速度：${tempos} BPM；拍号：${meters}；共 ${bars} 小节`, `Tempo: ${tempos} BPM; meter: ${meters}; ${bars} bars`),
    mt('轨道', 'Tracks') + trackList,
    mt(`播放线在第 ${bar} 小节`, `Playhead is in bar ${bar}`),
  ];
  // Null, undefined and empty text add no line.
  const more = [...musicContextLines].flatMap((give) => give() || []);
  return [...lines, ...more].join('\n');
}
