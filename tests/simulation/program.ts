import { createRequire } from 'node:module';
import { compileFunction, constants } from 'node:vm';
import { inProject } from '../harness/project.ts';

export type Globals = Record<string, unknown>;

/** A program that can run many times in one process, each time with its own modules and with globals of its own. */
export function createProgram<Exports>(code: string, names: readonly string[]) {
  const start = compileFunction(code, ['require', 'module', 'exports', ...names], {
    filename: inProject('dist/main/simulated/program.js'),
    importModuleDynamically: constants.USE_MAIN_CONTEXT_DEFAULT_LOADER,
  });
  const load = createRequire(inProject('package.json'));
  return (globals: Globals, builtins: Globals = {}): Exports => {
    const module = { exports: {} };
    const require = (id: string) => builtins[id.replace(/^node:/, '')] ?? load(id);
    start(require, module, module.exports, ...names.map((name) => globals[name]));
    return module.exports as Exports;
  };
}
