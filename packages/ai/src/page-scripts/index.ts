/*
 * What an agent needs to read and drive a web page: the scripts that run in it, and the texts for the model.
 */
export { normalizeBrowserUrl } from './address.ts';
export { BROWSER_TOOL_DECLS, BROWSER_TOOLS, type BrowserToolName, browserPromptLine } from './declarations.ts';
export { type Chord, KEYS, keyName, parseKey, refusedKey } from './keys.ts';
export { CLEAR_REFS, FOCUS, FOCUS_INFO, INSPECT, LOCATE, SCROLL, SELECT } from './scripts.ts';
export { SECRET_FIELD } from './secret-field.ts';
export {
  SECRET_ARM,
  SECRET_MARK,
  SECRET_NOTE,
  SECRET_PIN,
  SECRET_RECTS,
  SECRET_UNPIN,
  secretFillable,
} from './secrets.ts';
export { SNAPSHOT } from './snapshot.ts';
export { formatSnap } from './snapshot-text.ts';
export type * from './types.ts';
