import { tx } from '@lumivane/core/i18n';
import { useEffect, useState } from 'react';
import { useCutOff } from '../../../kit/platform/index.ts';
import { useAppStore } from '../app-store.ts';

/** Milliseconds: what takes no longer needs no notice. */
const LOOK_EVERY = 700;

/** Shows how far a change of many cards is written, such as a move to another collection or its undo. */
export function WritingNotice() {
  const vault = useAppStore((app) => app.vault);
  const cutOff = useCutOff(useAppStore((app) => app.platform));
  const [share, setShare] = useState<number | null>(null);
  useEffect(() => {
    if (!vault) return;
    const follow = (written: () => number) => {
      const timer = setInterval(() => setShare(written()), LOOK_EVERY);
      return () => {
        clearInterval(timer);
        setShare(null);
      };
    };
    vault.onWriting.add(follow);
    return () => void vault.onWriting.delete(follow);
  }, [vault]);
  if (share === null || cutOff) return null;
  return (
    <div className="writing-notice" role="status">
      <span>{tx('正在保存改动…')}</span>
      <progress value={share} aria-label={tx('正在保存改动…')} />
    </div>
  );
}
