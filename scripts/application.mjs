import { existsSync } from 'node:fs';
import { join, resolve } from 'node:path';
import { root } from './steps.mjs';

export const program = join(root, 'src/main/index.ts');

/** The arguments of this run for the application: npm moves to the project's folder, but files are named from the user's. */
export const programArguments = () =>
  process.argv.slice(2).map((argument) => {
    if (argument.startsWith('-')) return argument;
    const file = resolve(process.env.INIT_CWD ?? process.cwd(), argument);
    if (existsSync(file)) return file;
    console.error(`There is no file ${file}.`);
    return argument;
  });
