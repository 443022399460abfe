/*
 * Turns single notebook cells and their outputs from the layout of format 3 into that of format 4.
 * `upgradeCell` decides between heading, text and code, and hands the outputs of a code cell to
 * `upgradeOutput`. What is passed in is not changed: both build new objects, or give an output
 * back as it is.
 */
import type { CellFile, OutputFile } from './notebook-file.ts';

const mimeTypes: Record<string, string> = {
  text: 'text/plain',
  html: 'text/html',
  svg: 'image/svg+xml',
  png: 'image/png',
  jpeg: 'image/jpeg',
  latex: 'text/latex',
  json: 'application/json',
  javascript: 'application/javascript',
};

/**
 * Text may stand as a list of lines that carry their own breaks, so nothing is put between them. A
 * missing value becomes the empty string.
 */
const toText = (lines: unknown): string => (Array.isArray(lines) ? lines.join('') : String(lines ?? ''));

function readJson(written: unknown): unknown {
  try {
    return JSON.parse(toText(written));
  } catch {
    return written;
  }
}

/** An output of format 3 as format 4 writes it. */
function upgradeOutput(output: OutputFile): OutputFile {
  // For results and display data, whatever is not taken out here ends up as an entry of `data`.
  const { output_type, prompt_number, stream, metadata = {}, ...fields } = output;
  if (output_type === 'stream') return { output_type, name: stream ?? 'stdout', ...fields };
  if (output_type === 'pyerr') return { output_type: 'error', ...fields };
  if (output_type !== 'pyout' && output_type !== 'display_data') return output;
  const data: Record<string, unknown> = {};
  for (const [key, value] of Object.entries(fields)) {
    // A key without a short name here is kept, so one that is already a MIME type passes through.
    const type = mimeTypes[key] ?? key;
    data[type] = key === 'json' ? readJson(value) : value;
  }
  if (output_type === 'display_data') return { output_type, data, metadata };
  return { output_type: 'execute_result', execution_count: prompt_number ?? null, data, metadata };
}

/** A cell of format 3 as format 4 writes it: code stood in `input`, headings were cells of their own. */
export function upgradeCell(cell: CellFile): CellFile {
  const { cell_type, input, prompt_number, collapsed, language: _, level, outputs, ...fields } = cell;
  if (cell_type === 'heading') {
    // A Markdown heading ends with its line, so breaks become spaces: level 2 with "A" and "B" on
    // two lines gives "## A B".
    const title = toText(cell.source).replace(/\s*\n\s*/g, ' ');
    return { ...fields, cell_type: 'markdown', source: `${'#'.repeat(Number(level) || 1)} ${title}` };
  }
  // A cell without a type goes on to be treated as code.
  if (cell_type !== undefined && cell_type !== 'code')
    return { ...cell, cell_type: cell_type === 'raw' ? 'raw' : 'markdown' };
  return {
    ...fields,
    cell_type: 'code',
    source: input ?? cell.source,
    execution_count: prompt_number ?? null,
    outputs: Array.isArray(outputs) ? outputs.map(upgradeOutput) : [],
    metadata: { ...cell.metadata, ...(typeof collapsed === 'boolean' && { collapsed }) },
  };
}
