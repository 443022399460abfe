import type { KeyboardEvent as ReactKeyboardEvent } from 'react';
import { matchShortcut } from './bindings.ts';
import { SHORTCUT_CATALOG } from './catalog.ts';

/**
 * For a field in which text is typed: keeps its keys from the views around it, which have commands of their own. Only
 * the application's shortcuts go on.
 */
export function keepTyping(event: KeyboardEvent | ReactKeyboardEvent): void {
  const pressed = 'nativeEvent' in event ? event.nativeEvent : event;
  const isForApplication = SHORTCUT_CATALOG.some(
    ({ id, group, outsideText }) => group === '通用' && !outsideText && matchShortcut(pressed, id),
  );
  if (!isForApplication) event.stopPropagation();
}
