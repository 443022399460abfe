/*
 * Chooses an icon and a colour by file extension. The table is written by kind and turned once, at
 * load, into a map with one entry per extension, where FileIcon looks up what extensionOf returns.
 */
import {
  File,
  FileArchive,
  FileAudio,
  FileCode,
  FileCog,
  FileImage,
  FileJson,
  FileSpreadsheet,
  FileTerminal,
  FileText,
  FileVideo,
  type LucideIcon,
} from 'lucide-react';

const TYPES: [icon: LucideIcon, colour: string, extensions: string][] = [
  [FileCode, 'blue', 'ts tsx mts c h cc cpp hpp cs go lua r sql'],
  [FileCode, 'yellow', 'js jsx mjs cjs'],
  [FileCode, 'green', 'py ipynb vue jl'],
  [FileCode, 'orange', 'html htm xml rs java kt swift rb php svelte'],
  [FileCode, 'purple', 'css scss less'],
  [FileJson, 'yellow', 'json jsonc jsonl'],
  [FileCog, 'gray', 'yaml yml toml ini conf lock'],
  [FileTerminal, 'green', 'sh bash zsh ps1 bat'],
  [FileText, 'teal', 'md markdown tex'],
  [FileText, 'gray', 'txt log rtf doc docx'],
  [FileText, 'red', 'pdf'],
  [FileSpreadsheet, 'green', 'csv tsv xls xlsx'],
  [FileImage, 'pink', 'png jpg jpeg gif webp avif bmp svg ico'],
  [FileVideo, 'pink', 'mp4 m4v mov webm mkv ogv avi'],
  [FileAudio, 'pink', 'mp3 m4a wav flac ogg'],
  [FileArchive, 'gray', 'zip gz tgz tar xz 7z rar'],
];

/**
 * Were an extension listed in two rows, the later row would win.
 */
const byExtension = new Map(
  TYPES.flatMap(([icon, colour, names]) => names.split(' ').map((name) => [name, { icon, colour }])),
);

/** In small letters; the whole name where it has no dot. */
export const extensionOf = (path: string): string =>
  path
    .split(/[\\/.]/)
    .at(-1)!
    .toLowerCase();

export function FileIcon({ path = '', size = 15 }: { path?: string; size?: number }) {
  // For src/Main.TSX the key is tsx, which gives a blue code icon. Makefile has no dot, so
  // makefile is looked up, not found, and drawn as a plain gray file.
  const { icon: Icon = File, colour = 'gray' } = byExtension.get(extensionOf(path)) ?? {};
  return <Icon size={size} strokeWidth={1.8} style={{ color: `var(--standard-${colour})` }} aria-hidden />;
}
