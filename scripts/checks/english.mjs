/** Names, modes and keys, which keep their capitals inside a label. */
const names = [
  'Library Backup|Screen Recording|Studio One|System Settings|Web Store|Work Screen',
  'Agent|Antigravity|Apple|Azir|Bitwig|Blender|Bot|Browser|Chinese|Chrome|Claude|Cloudflare|Code|Codex|Corvash|Cubase',
  'Cursor|Delete|Drive|Dropbox|Dudor|English|Enter|Esc|Finder|Full|Git|Google|Harness|Hei|Homebrew|Hugging Face|Hz',
  'Linux|Lumivane|Mac|Markdown|Music|Notion|Opus|Pi|Python|Reruvovid|Revazez|Ruzov|Settings|Shift|Sonnet|Space',
  'Studio|Tab|Tailscale|Translate|Wi|Windows|Word|Zarize',
];
const NAMES = new RegExp(`\\b(?:${names.join('|')})\\b`, 'g');

const RULES = [
  [/\b(?!size|resiz|oversiz|seiz|priz|zariz)\w+[iy]z(?:e[sdr]?|ing|ations?)\b/gi, 'is spelt with an s'],
  [/\b(?:behavior|catalog|center|color|favorite|gray|license|licenses)\b/gi, 'is spelt the British way'],
  [/\b(?:canceled|canceling|labeled|modeling)\b/gi, 'is spelt with two l'],
  [/\bconversations?\b/gi, 'is called a chat'],
];

/** A button's or a heading's text, not a sentence that may speak of others. */
const isLabel = (text) => text.length <= 45 && !/[.!?]$|[“"›→<\n]/.test(text);

/** What an English text of the interface has against it: British spelling, sentence case, one word for one thing. */
export function englishFaults(text) {
  const faults = RULES.flatMap(([pattern, fault]) => (text.match(pattern) ?? []).map((word) => `"${word}" ${fault}`));
  const plain = text.replace(NAMES, (name) => name.toLowerCase());
  const inside = isLabel(text) ? (plain.match(/(?<=[\w,;)'’}&-] \(?)[A-Z][a-z]+\b/g) ?? []) : [];
  return [...faults, ...inside.map((word) => `"${word}" needs no capital`)];
}
