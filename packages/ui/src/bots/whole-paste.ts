import { tx } from '@lumivane/core/i18n';
import type { ClipboardEvent } from 'react';
import { useAppStore } from '../frame/app/index.ts';

/** Browsers cut what a field has no room for without a word: such a text is left out whole, and its owner told. */
export function pasteWhole(event: ClipboardEvent<HTMLInputElement | HTMLTextAreaElement>): void {
  const { value, maxLength, selectionStart, selectionEnd } = event.currentTarget;
  const room = maxLength - value.length + ((selectionEnd ?? 0) - (selectionStart ?? 0));
  if (event.clipboardData.getData('text').length <= room) return;
  event.preventDefault();
  useAppStore.getState().showToast(tx('太长了，没有粘贴：这里最多 {max} 个字', { max: maxLength }));
}
