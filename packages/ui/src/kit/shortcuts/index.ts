export { keyName, writesSign } from '@lumivane/core/shortcuts';
export { bindingOf, defaultBinding, matchShortcut, ownBindings, setBinding } from './bindings.ts';
export { type GlobalKey, groupTitle, SHORTCUT_CATALOG, type ShortcutEntry } from './catalog.ts';
export { comboOf, isMac, placeOf } from './combo.ts';
export { findShortcutConflict } from './conflicts.ts';
export { formatShortcut } from './format.ts';
export { guestKeyLists } from './guest-keys.ts';
export { withKeys } from './key-hints.ts';
export { keepTyping } from './typing.ts';
