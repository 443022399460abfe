/*
 * Words in Chinese and English for a snapshot id that can't be used, each with the way to go on.
 */
import { mt } from '@lumivane/core/i18n';

export const snapGoneText = (id: string): string =>
  mt(
    `快照 ${id} 已经不在了（太旧了，或者不是这段对话的）：重新 desktop_observe，用新的快照编号`,
    `Snapshot ${id} is no longer available (too old, or not from this conversation): run desktop_observe again and use the new snapshot id`,
  );

/**
 * `owner` is the app the snapshot shows, `claimed` the one that was passed.
 */
export const snapOwnerText = (id: string, owner: string, claimed: string): string =>
  mt(
    `snapshot_id ${id} 是「${owner}」的快照，不是「${claimed}」的：app 写「${owner}」，或者先读「${claimed}」`,
    `snapshot_id ${id} is a snapshot of "${owner}", not "${claimed}": pass app "${owner}", or read "${claimed}" first`,
  );
