import { tx } from '../i18n/index.ts';
import type { Remote, RemoteStat } from './remote.ts';

/**
 * Which rules this version follows in what devices on one remote must agree on: what goes first and what last, the names of
 * copies, the signs that a set was deleted. It counts up with each change that an older version could take wrongly.
 */
const RULES = 1;

/** Where the remote tells it, by a name alone: nobody has to read a file. To the library it is none of its files. */
export const RULES_FOLDER = '.sync';
const RULES_FILE = /^\.sync\/rules-(\d+)$/;

/** Of what is ignored, all that a listing of the remote must hold nevertheless. */
export const tellsRules = (path: string): boolean => path === RULES_FOLDER || RULES_FILE.test(path);

export function followedRules(dav: Pick<Remote, 'put'>) {
  let found = 0;
  return {
    /** Fails where a newer version has been at work: whoever doesn't know its rules can only guess. */
    requireKnown(listed: ReadonlyMap<string, RemoteStat>): void {
      found = 0;
      for (const path of listed.keys()) found = Math.max(found, Number(RULES_FILE.exec(path)?.[1] ?? 0));
      if (found > RULES)
        throw new Error(
          tx(
            '别的设备上有更新版本的 Lumivane 在同步这个书库，它的同步规则这个版本还不认识。为了不弄丢内容，这台设备先不同步：更新 Lumivane 后会接着同步',
          ),
        );
    },

    /** Before the first change that follows them. */
    async tell(): Promise<void> {
      if (found >= RULES) return;
      const bytes = new TextEncoder().encode(`${RULES}\n`);
      // Another device may have been quicker. On a full remote deletions must still make room: the next run tries again.
      await dav.put(`${RULES_FOLDER}/rules-${RULES}`, bytes, null).catch(() => {});
      found = RULES;
    },
  };
}
