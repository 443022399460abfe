/*
 * Holds the window's downloads and says when one starts or ends. `hearDownloads` is to be run on
 * news of a download: it reads the whole list again, puts it in the store, and lets `announceEnd`
 * compare it with `watched`.
 */
import type { DownloadItem } from '@lumivane/core/channels';
import { tx } from '@lumivane/core/i18n';
import { create } from 'zustand';
import { cleanErrorText, useAppStore } from '../../frame/app/index.ts';
import { say } from '../controls/index.ts';
import { dropDownloadTabs } from '../tabs/index.ts';

/** By then the page that led to a download has stopped loading. */
const LOAD_ENDS = 500;

export const useDownloads = create<{ items: DownloadItem[]; unrecorded: DownloadItem[] }>(() => ({
  items: [],
  unrecorded: [],
}));

/** The downloads whose end this window announces. */
const watched = new Set<string>();

export const reasonOf = ({ note }: DownloadItem): string => (note ? cleanErrorText(note) : tx('连接断了'));

/**
 * `delete` returns true once for an added id, so an end is announced a single time, and a download
 * that was never passed as `started` ends silently.
 */
function announceEnd(item: DownloadItem): void {
  const { id, state, filename: name } = item;
  if (state === 'progressing' || !watched.delete(id)) return;
  dropDownloadTabs();
  if (state === 'completed') say(tx('「{name}」下载好了', { name }));
  if (state === 'interrupted') say(tx('「{name}」没下载完：{reason}', { name, reason: reasonOf(item) }));
}

export async function hearDownloads(started?: DownloadItem | null, unrecorded?: DownloadItem[]): Promise<void> {
  if (unrecorded) useDownloads.setState({ unrecorded });
  if (started) {
    watched.add(started.id);
    say(tx('开始下载「{name}」', { name: started.filename }));
    setTimeout(dropDownloadTabs, LOAD_ENDS);
  }
  // The start is noted before this await, so a download that has ended by the time the list
  // arrives is still announced. Without a platform the list is empty.
  const items = (await useAppStore.getState().platform?.downloads?.list()) ?? [];
  useDownloads.setState({ items });
  for (const item of [...(unrecorded ?? []), ...items]) announceEnd(item);
}
