import { CliError } from './texts.ts';

/** Without the control characters by which a note or a model could steer the terminal; tabs and line feeds stay. */
export const printable = (text: string): string => text.replace(/[^\P{Cc}\t\n]/gu, '');

export const oneLine = (text: string): string => text.replace(/\p{Cc}/gu, ' ');

/** A result, on standard output. */
export function print(text: string): void {
  process.stdout.write(`${printable(text)}\n`);
}

/** Anything that is no result, on standard error. */
export function notify(text: string): void {
  process.stderr.write(`${printable(text)}\n`);
}

export const messageOf = (error: unknown): string => (error instanceof Error ? error.message : String(error));

export function printError(error: unknown): void {
  notify((error instanceof Error && !(error instanceof CliError) && error.stack) || messageOf(error));
}
