import { mt } from '@lumivane/core/i18n';

export const secretStepText = (index: number): string =>
  mt(
    `第 ${index + 1} 步是往密码、验证码、卡号这类框里填写：你不能替用户填。请用户自己输入，填好了再继续`,
    `Step ${index + 1} fills in a password, verification code, card number or the like: you may not do that for the user. Ask the user to type it, then continue`,
  );

export const snapGoneText = (id: string): string =>
  mt(
    `快照 ${id} 已经不在了（太旧了，或者不是这段对话的）：重新 desktop_observe，用新的快照编号`,
    `Snapshot ${id} is no longer available (too old, or not from this conversation): run desktop_observe again and use the new snapshot id`,
  );

export const snapOwnerText = (id: string, owner: string, claimed: string): string =>
  mt(
    `snapshot_id ${id} 是「${owner}」的快照，不是「${claimed}」的：app 写「${owner}」，或者先读「${claimed}」`,
    `snapshot_id ${id} is a snapshot of "${owner}", not "${claimed}": pass app "${owner}", or read "${claimed}" first`,
  );
