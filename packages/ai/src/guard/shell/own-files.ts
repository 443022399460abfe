/*
 * Tells whether a command line would execute something from the folders that `isWithin` accepts.
 * The line is taken apart into invocations, nested shell texts included, and one that fits is
 * enough. For each of them the first rule that applies decides, so the order of the checks in
 * `runs` matters.
 */
import { headOf, INTERPRETER, type Invocation, invocationsOf, SHELLS, wordSet } from './facts.ts';
import { hasOption, onlyReads } from './read-only.ts';
import { wordsOf } from './scan.ts';

/** They run tasks, settings or tests that lie in the folder. */
const RUNS_PROJECT =
  wordSet(`make gmake cmake ninja meson scons just task bazel buck npm npx pnpm yarn corepack nx turbo
  lerna gulp grunt webpack rollup parcel vite vitest jest mocha ava karma eslint prettier stylelint playwright cypress
  next nuxt astro cargo go gradle mvn ant sbt lein clj rake rails rspec rackup bundle composer dotnet msbuild xcodebuild
  zig mix rebar3 stack cabal poetry pipenv pdm hatch uv uvx pytest tox nox flask django-admin uvicorn gunicorn celery
  jupyter pre-commit docker-compose vagrant terraform tofu ansible-playbook latexmk sphinx-build mkdocs jekyll hugo`);
const BUILDS_IMAGE = /^(docker|podman) (buildx?|compose|run|stack)$/;
/** A script is to them a file like any other. */
const KEEPS_FILES = wordSet(`rm rmdir mv cp ln mkdir touch chmod git less more zip unzip tar gzip gunzip curl wget scp
  code black ruff gofmt rustfmt shellcheck tsc sed
  remove-item move-item copy-item rename-item new-item set-content add-content out-file`);
const SCRIPT = new RegExp(
  String.raw`\.([cm]?[jt]sx?|py|ipynb|rb|pl|php|lua|sh|bash|zsh|fish|ps1|bat|cmd|vbs|r|jl|jar|java|groovy|kts?|scala|exs?|
    cljs?|tcl|scm|rkt|lisp|el|vim|gp|m4?|exp|gdb|awk|sed|mk|sql|hs|ml|swift|applescript)$`.replace(/\s+/g, ''),
  'i',
);

/** Whether a command runs a program, a script or a project's tasks from files that lie in certain folders. */
export function runsFilesIn(command: string, windows: boolean, isWithin: (path: string) => boolean): boolean {
  const runs = (invocation: Invocation) => {
    const { name, args } = invocation;
    // `name` has lost its folder, so the path in `./bin/tool` must come from the word as given.
    const program = headOf(invocation).at(-1)?.value ?? '';
    if (RUNS_PROJECT.has(name) || (/[/\\]/.test(program) && isWithin(program))) return true;
    // Trying each argument right after the name also finds `build` in `docker --debug build .`.
    if (args.some((arg) => BUILDS_IMAGE.test(`${name} ${arg}`))) return true;
    // Of an option only what follows `=` can be a file: `--config=a.py` gives `a.py`.
    const files = args.flatMap((arg) => (arg.startsWith('-') ? arg.split('=').slice(1) : arg));
    // With no file named, as in `python -`, the code comes from elsewhere and counts as a yes.
    if (SHELLS.has(name) || INTERPRETER.test(name)) return files.length === 0 || files.some(isWithin);
    // Must precede the next check, which lets `sed` off as a tool that keeps files.
    if (name === 'sed' && hasOption(args, 'f', ['file'])) return true;
    if (KEEPS_FILES.has(name) || onlyReads(wordsOf(invocation.command).slice(-args.length - 1))) return false;
    return files.some((file) => SCRIPT.test(file) && isWithin(file));
  };
  return invocationsOf(command, windows).invocations.some(runs);
}
