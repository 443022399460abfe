import { isComposing } from '../../kit/controls/index.ts';
import { useAppStore } from './app-store.ts';

export const isPhoneShell = (): boolean => useAppStore.getState().platform?.shell === 'mobile';

/** Whether a key press sends what was written: Enter, unless Shift asks for a new line or an input method is at work. */
export const isSendKey = (event: KeyboardEvent | React.KeyboardEvent): boolean =>
  event.key === 'Enter' && !event.shiftKey && !event.altKey && !isComposing(event);
