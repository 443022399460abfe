/*
 * Turns the interop form into a list of steps, one for each chosen format, without running them.
 * The format table supplies the order, the method to call and the file's ending, while `baseName`
 * cleans what was typed. The AAF export names its file through `baseName`, too.
 */
import { tx } from '@lumivane/core/i18n';
import { type ExportOptions, fileNameOf, type Method } from '@lumivane/core/music';
import type { Capability } from '../session/index.ts';
import type { InteropForm, InteropFormat } from '../state/index.ts';

interface FormatInfo {
  id: InteropFormat;
  /**
   * A function, so the text is looked up when it is shown and not once when the module loads.
   */
  label: () => string;
  /** Beside the label in the result. */
  short: string;
  description: () => string;
  method: Extract<Method, `export.${string}`>;
  needs?: Capability;
}

/** Written in this order. The id is the file's ending, too. */
export const INTEROP_FORMATS: readonly FormatInfo[] = [
  { id: 'mid', label: () => 'MIDI', short: 'MIDI', description: () => tx('音符和速度表'), method: 'export.midi' },
  {
    id: 'ustx',
    label: () => 'USTX',
    short: 'USTX',
    description: () => tx('人声轨的歌词与曲线'),
    method: 'export.ustx',
    needs: 'ustx',
  },
  {
    id: 'dawproject',
    label: () => 'DAWproject',
    short: 'DAWproject',
    description: () => tx('交给 Cubase、Bitwig、Studio One'),
    method: 'export.dawproject',
    needs: 'dawproject',
  },
  {
    id: 'wav',
    label: () => tx('整混 WAV'),
    short: 'WAV',
    description: () => tx('没有母带处理的普通整混'),
    method: 'export.mix',
  },
];

/** The file's name without its ending, which people may have typed, too. */
export function baseName(typed: string, fallback: string, endings: RegExp): string {
  // The fallback is cleaned as well. If nothing usable is left, as with "???", the name for an
  // untitled project takes its place.
  const usual = fileNameOf(fallback, tx('未命名工程'));
  // The ending goes before the cleaning: "a/b.WAV" becomes "a/b" and then "a b".
  return fileNameOf(typed.trim().replace(endings, ''), usual);
}

export interface InteropStep {
  format: InteropFormat;
  method: FormatInfo['method'];
  params: { path: string; options?: ExportOptions };
}

/** What the engine is asked for, one file after the other. */
export function interopExports(form: InteropForm, folder: string, fallback: string): InteropStep[] {
  // Slashes at both ends would double those in the path, so " /stems/ " becomes "stems". Inner
  // ones stay, and a lone "/" falls back to "export".
  const dir = form.dir.trim().replace(/^[/\\]+|[/\\]+$/g, '') || 'export';
  const name = baseName(form.name || fallback, fallback, /\.(mid|ustx|dawproject|wav)$/i);
  const { bitDepth, dither } = form;
  // Filters the table and not the form's list, so a format named twice there still gives one step.
  return INTEROP_FORMATS.filter(({ id }) => form.formats.includes(id)).map(({ id, method }) => ({
    format: id,
    method,
    params: {
      path: `${folder}/${dir}/${name}.${id}`,
      ...(id === 'wav' && { options: { bitDepth, ...(bitDepth !== '32f' && { dither }) } }),
    },
  }));
}
