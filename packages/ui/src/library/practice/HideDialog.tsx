/*
 * Wraps the confirmation so that a `hide` event is logged only on a yes, before `onDone` gets the
 * answer; a no reaches `onDone` too.
 */
import { tx } from '@lumivane/core/i18n';
import { ConfirmDialog } from '../../kit/controls/index.ts';
import { logPracticeEvent } from './practice-store.ts';

/** Asks first, since a hidden item never comes back. */
export function HideDialog({ item, onDone }: { item: string; onDone: (hidden: boolean) => void }) {
  return (
    <ConfirmDialog
      title={tx('不再出现')}
      message={tx('这一条以后不会再出现在练习里。卡片和原文不受影响。')}
      ok={tx('不再出现')}
      onDone={(hide) => {
        if (hide) logPracticeEvent({ t: Date.now(), e: 'hide', item });
        onDone(hide);
      }}
    />
  );
}
