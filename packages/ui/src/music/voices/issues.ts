/*
 * Reads issue lists out of engine replies of uncertain shape into ToolIssue rows with text
 * defaults, and shows chosen ones to the user in a single toast.
 */
import { tx } from '@lumivane/core/i18n';
import { useAppStore } from '../../frame/app/index.ts';
import { fieldsOf, listOf, textOf } from './reading.ts';

export interface ToolIssue {
  code: string;
  message: string;
  severity: string;
  fixHint?: string;
}

export const readIssues = (issues: unknown): ToolIssue[] =>
  listOf(issues).map(({ code, message, severity, fixHint }) => ({
    code: textOf(code),
    message: textOf(message),
    severity: typeof severity === 'string' ? severity : 'warn',
    ...(typeof fixHint === 'string' && fixHint !== '' && { fixHint }),
  }));

/** Tells the user what an accepted request could not do, of the issues that matter here. */
export function tellIssues(reply: unknown, codes: readonly string[]): void {
  // An issue without a message is dropped, as there would be nothing to show.
  const told = readIssues(fieldsOf(reply).issues).filter(({ code, message }) => codes.includes(code) && message);
  // The Set keeps a message that several issues share from being repeated.
  if (told.length > 0)
    useAppStore.getState().showToast([...new Set(told.map(({ message }) => message))].join(tx('；')));
}
