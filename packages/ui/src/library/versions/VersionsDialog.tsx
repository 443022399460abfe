/*
 * Compares two versions of a file and carries out the user's choice. `VersionsDialog` reads both
 * texts before it draws anything, then gives each `Version` its own text and the other's, so that
 * each can mark the lines the other lacks. The buttons run a function from `settle.ts` through the
 * local `settle`. For a former version the present one has no button, as it simply stays.
 */
import { tx } from '@lumivane/core/i18n';
import type { FileCopy, Vault } from '@lumivane/core/library';
import { useEffect, useRef, useState } from 'react';
import { cleanErrorText, useAppStore } from '../../frame/app/index.ts';
import { Modal } from '../../kit/controls/index.ts';
import { canKeepBoth, keepBoth, keepOther, keepPresent } from './settle.ts';
import { nameOfFile, readVersion } from './texts.ts';

interface VersionProps {
  title: string;
  path: string;
  /**
   * Null when there is no text to show; a note then takes its place, with a button to reveal the
   * file where the platform can.
   */
  text: string | null;
  /** The other version's, whose lines need no mark. */
  other: string | null;
  action?: { label: string; run: () => void };
}

function Version({ title, path, text, other, action }: VersionProps) {
  const reveal = useAppStore((app) => app.platform?.reveal);
  // Lines are compared by content and not by position: `a, b` against `b, a` marks nothing, and
  // neither does a line that merely occurs more often.
  const known = new Set(other?.split('\n'));
  const box = useRef<HTMLDivElement>(null);
  // Long versions often differ only at their end.
  useEffect(() => {
    // Runs once, on mounting, which is enough because the dialog mounts this with the texts
    // already read. A first mark at 900 in a box that starts at 100 and is 400 high scrolls by 900
    // - 100 - 200 = 600, which brings it to the middle.
    const difference = box.current?.querySelector('mark')?.getBoundingClientRect();
    if (difference)
      box.current!.scrollTop +=
        difference.top - box.current!.getBoundingClientRect().top - box.current!.clientHeight / 2;
  }, []);
  return (
    <section aria-label={title}>
      <h3>{title}</h3>
      <div className="version-text" ref={box}>
        {text === null ? (
          <p className="note">{tx('这种文件在这里看不了内容。')}</p>
        ) : (
          text
            .split('\n')
            .map((line, at) => <p key={at}>{known.has(line) || other === null ? line : <mark>{line}</mark>}</p>)
        )}
      </div>
      <div className="version-actions">
        {text === null && reveal && (
          <button type="button" className="btn s" onClick={() => void reveal(path)}>
            {tx('在文件夹里显示')}
          </button>
        )}
        {action && (
          <button type="button" className="btn s" onClick={action.run}>
            {action.label}
          </button>
        )}
      </div>
    </section>
  );
}

interface VersionsDialogProps {
  vault: Vault;
  copy: FileCopy;
  /** It is kept anyway for some weeks: there is nothing to decide. */
  isFormer?: boolean;
  onClose: () => void;
}

/** Shows two versions of a file side by side, and keeps the one that is chosen. */
export function VersionsDialog({ vault, copy, isFormer, onClose }: VersionsDialogProps) {
  const [texts, setTexts] = useState<(string | null)[]>();
  useEffect(() => {
    // The order counts: the present file comes first and the copy second, as they are taken apart
    // below.
    const read = [copy.of, copy.path].map((path) => readVersion(vault, path, copy.of));
    // If one read fails, both texts become null, so neither side is shown as differing from
    // nothing.
    Promise.all(read).then(setTexts, () => setTexts([null, null]));
  }, [vault, copy]);
  // Makes a click handler of a settling function. The dialog closes on success; on failure it
  // stays open behind the message, so the user can choose again.
  const settle = (work: typeof keepBoth) => () =>
    work(vault, copy).then(onClose, (error) => useAppStore.getState().showToast(cleanErrorText(error)));
  // Undefined means still reading, unlike a null inside the array, which means that a version has
  // no text to show.
  if (!texts) return null;
  const [present = null, other = null] = texts;
  return (
    <Modal title={nameOfFile(vault, copy.of)} width={820} closeButton onClose={onClose}>
      <div className="versions">
        <Version
          title={tx('现在的版本')}
          path={copy.of}
          text={present}
          other={other}
          {...(!isFormer && { action: { label: tx('留这个'), run: settle(keepPresent) } })}
        />
        <Version
          title={isFormer ? tx('较早的版本') : tx('另一个版本')}
          path={copy.path}
          text={other}
          other={present}
          action={{ label: isFormer ? tx('换回这个') : tx('留这个'), run: settle(keepOther) }}
        />
      </div>
      <div className="versions-foot">
        <p className="note">{tx('换下来的版本在「设置 → 书库 → 回收库」里。')}</p>
        {canKeepBoth(copy) && (
          <button type="button" className="btn s" onClick={settle(keepBoth)}>
            {tx('两个都留')}
          </button>
        )}
      </div>
    </Modal>
  );
}
