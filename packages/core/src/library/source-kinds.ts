import { extOf } from './paths.ts';

const EXTENSIONS = {
  md: ['md', 'markdown', 'mdown', 'mkd'],
  pdf: ['pdf'],
  epub: ['epub'],
  html: ['html', 'htm', 'xhtml'],
  docx: ['docx', 'doc'],
  sheet: ['xlsx', 'xls', 'xlsm', 'xlsb', 'ods', 'csv', 'tsv'],
  slides: ['pptx', 'ppt'],
  ipynb: ['ipynb'],
  tex: ['tex', 'ltx', 'latex'],
  // biome-ignore format: one word a line would hide the list
  code: [
    'py', 'js', 'mjs', 'cjs', 'ts', 'mts', 'cts', 'jsx', 'tsx', 'vue', 'svelte', 'css', 'scss', 'less', 'yaml', 'yml',
    'toml', 'xml', 'sql', 'sh', 'bash', 'zsh', 'ps1', 'bat', 'c', 'h', 'cc', 'cpp', 'cxx', 'hh', 'hpp', 'hxx', 'cs',
    'java', 'kt', 'kts', 'scala', 'go', 'rs', 'swift', 'm', 'mm', 'rb', 'php', 'pl', 'lua', 'r', 'jl', 'dart', 'hs',
    'ml', 'ex', 'exs', 'erl', 'clj', 'lisp', 'el', 'f90', 'asm', 's', 'v', 'sv', 'vhd', 'glsl', 'proto', 'gradle',
    'cmake', 'diff', 'patch', 'bib', 'sty', 'cls',
  ],
  text: ['txt', 'text', 'log', 'org', 'rst', 'adoc', 'ini', 'conf', 'cfg'],
  subtitle: ['srt', 'vtt', 'ass', 'ssa', 'lrc'],
  audio: ['mp3', 'm4a', 'aac', 'wav', 'flac', 'ogg', 'oga', 'opus'],
  video: ['mp4', 'm4v', 'mov', 'webm', 'mkv', 'ogv'],
  inkbook: ['inkbook'],
  inkcanvas: ['inkcanvas'],
  web: ['weblink'],
} satisfies Record<string, string[]>;

/** Which reader a source needs. */
export type SourceKind = keyof typeof EXTENSIONS;

const KIND_OF = new Map(
  Object.entries(EXTENSIONS).flatMap(([kind, list]) => list.map((ext) => [ext, kind as SourceKind] as const)),
);

/** The kind by the name's extension; undefined for a file that is no source, such as a picture. */
export const sourceKindOf = (name: string): SourceKind | undefined => KIND_OF.get(extOf(name));

/** Every extension that a source can have, for file dialogs. */
export const sourceExtensions: readonly string[] = [...KIND_OF.keys()];
