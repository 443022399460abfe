import { tx } from '@lumivane/core/i18n';
import { cleanErrorText, useAppStore } from '../../../frame/app/index.ts';

/** Stops the work that a card shows. The card itself changes when the work says that it has ended. */
export function StopLink({ stop }: { stop: () => Promise<unknown> | undefined }) {
  const onClick = () => stop()?.catch((error) => useAppStore.getState().showToast(cleanErrorText(error)));
  return (
    <button type="button" className="chat-link" onClick={onClick}>
      {tx('停止')}
    </button>
  );
}
