/*
 * Starts shell lines and MCP servers for the tests with the small environment of a user's shell.
 * shell and terminal build on start, which gathers the output and reports the status at the end,
 * while mcpClient leaves its process to the transport. What they start is handed to the current
 * scope for clean-up. allow works on the page instead and answers the dialog that a started
 * command may be waiting for.
 */
import { spawn } from 'node:child_process';
import { once } from 'node:events';
import { stripVTControlCharacters } from 'node:util';
import { Client } from '@modelcontextprotocol/sdk/client/index.js';
import { StdioClientTransport } from '@modelcontextprotocol/sdk/client/stdio.js';
import type { Page } from 'playwright-core';
import type { Sandbox } from '../harness/index.ts';
import { currentScope } from '../harness/scope.ts';

/** What a user's shell has: the installed script must find the data folder by itself. */
export const shellEnv = ({ env: { HOME, PATH, TMPDIR, LANG } }: Sandbox) =>
  ({ HOME, PATH, TMPDIR, LANG, TERM: 'xterm' }) as Record<string, string>;

function start(sandbox: Sandbox, program: string, args: string[], cwd = sandbox.home) {
  const child = spawn(program, args, { cwd, env: shellEnv(sandbox) });
  currentScope().resources.defer(() => void child.kill('SIGKILL'));
  const seen = { out: '', err: '' };
  child.stdout.setEncoding('utf8').on('data', (text) => (seen.out += text));
  child.stderr.setEncoding('utf8').on('data', (text) => (seen.err += text));
  // close comes after both streams have ended, unlike exit, so the copy of seen is complete. A
  // process ended by a signal has the status null.
  return { child, seen, ended: once(child, 'close').then(([status]) => ({ status, ...seen })) };
}

/** Runs a shell line without a terminal. */
export function shell(sandbox: Sandbox, line: string, cwd?: string) {
  const { child, ended } = start(sandbox, 'sh', ['-c', line], cwd);
  child.stdin.end();
  return ended;
}

/** Runs a shell line in a real terminal. */
export function terminal(sandbox: Sandbox, line: string, cwd?: string) {
  // script provides the terminal: -e passes on the status of the command, -f writes output out at
  // once, and the transcript goes to /dev/null. exec puts the program in the place of the shell.
  const { child, seen, ended } = start(sandbox, 'script', ['-qefc', `exec ${line}`, '/dev/null'], cwd);
  // This is everything printed so far without control sequences, not just what would be visible
  // now.
  const screen = () => stripVTControlCharacters(seen.out).replaceAll('\r', '');
  return { type: (keys: string) => void child.stdin.write(keys), screen, ended };
}

export async function mcpClient(sandbox: Sandbox, name: string, command = 'lumivane', args = ['mcp']) {
  const client = new Client({ name, version: '1' });
  await client.connect(new StdioClientTransport({ command, args, cwd: sandbox.home, env: shellEnv(sandbox) }));
  currentScope().resources.defer(() => client.close());
  return client;
}

/** The click waits until the card is armed. */
export const allow = (page: Page, title: string) =>
  page
    .getByRole('dialog', { name: title })
    .getByRole('button', { name: /^(Allow|允许)$/ })
    .click();
