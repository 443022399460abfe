import { tx } from '../i18n/index.ts';

/** A refused library edit; the message is shown to the user as it stands. */
export class VaultError extends Error {
  override name = 'VaultError';
}

/** What was to be deleted holds words that this window has not shown yet. */
export class UnseenError extends VaultError {
  override name = 'UnseenError';
}

/** What an edit needs: a set, the texts of these cards beside all that is known, or the texts of all. */
export type Unread = { set: string } | { cards: readonly string[] } | 'texts';

/** An edit needs a part of the library that has yet to be read. */
export class NotReadError extends VaultError {
  override name = 'NotReadError';
  readonly unread: Unread;

  constructor(unread: Unread) {
    super(tx('书库没能打开'));
    this.unread = unread;
  }
}

/** A set holds either files or child sets, never both. */
export class HoldsSetsError extends VaultError {
  override name = 'HoldsSetsError';
  readonly set: string;
  readonly setName: string;
  readonly kids: string[];

  constructor(set: string, setName: string, kids: string[]) {
    super(
      tx('「{name}」里装的是子集合，不能直接放文件，请放进它的某个子集合：{kids}', {
        name: setName,
        kids: kids.join(tx('、')),
      }),
    );
    this.set = set;
    this.setName = setName;
    this.kids = kids;
  }
}
