import type { DownloadItem } from '@lumivane/core/channels';
import { tx } from '@lumivane/core/i18n';
import { create } from 'zustand';
import { useAppStore } from '../../frame/app/index.ts';
import { say } from '../controls/index.ts';
import { dropDownloadTabs } from '../tabs/index.ts';

/** While downloads are not recorded, only their start is told: they show until all has been quiet for this long. */
const LET_GO = 3500;
/** By then the page that led to a download has stopped loading. */
const LOAD_ENDS = 500;

export const useDownloads = create<{ items: DownloadItem[]; unrecorded: DownloadItem[] }>(() => ({
  items: [],
  unrecorded: [],
}));

/** The downloads whose end this window announces. */
const watched = new Set<string>();
let quiet: ReturnType<typeof setTimeout> | undefined;

function announceEnd({ id, state, filename: name, note }: DownloadItem): void {
  if (state === 'progressing' || !watched.delete(id)) return;
  dropDownloadTabs();
  if (state === 'completed') say(tx('「{name}」下载好了', { name }));
  if (state === 'interrupted') say(tx('「{name}」没下载完：{reason}', { name, reason: note ?? tx('连接断了') }));
}

export async function hearDownloads(started: DownloadItem | null = null): Promise<void> {
  if (started) {
    watched.add(started.id);
    say(tx('开始下载「{name}」', { name: started.filename }));
    setTimeout(dropDownloadTabs, LOAD_ENDS);
  }
  const items = (await useAppStore.getState().platform?.downloads?.list()) ?? [];
  const isUnrecorded = started && !items.some(({ id }) => id === started.id);
  useDownloads.setState(({ unrecorded }) => ({
    items,
    unrecorded: isUnrecorded ? [started, ...unrecorded] : unrecorded,
  }));
  for (const item of items) announceEnd(item);
  clearTimeout(quiet);
  quiet = setTimeout(() => useDownloads.setState({ unrecorded: [] }), LET_GO);
}
