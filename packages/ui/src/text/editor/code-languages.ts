/*
 * Finds the colouring for a language by name in a fixed list. Each entry pairs names with a loader
 * that imports a legacy mode only when called and wraps its stream parser as a CodeMirror
 * language. A lookup just picks the entry; the caller still has to load it and wait for the
 * result.
 */
import { LanguageDescription, LanguageSupport, StreamLanguage, type StreamParser } from '@codemirror/language';

/**
 * Splits the names at spaces: "typescript ts tsx" gives the name typescript with the aliases ts
 * and tsx. No single name can therefore contain a space.
 */
const describe = (names: string, load: () => Promise<StreamParser<unknown>>): LanguageDescription => {
  const [name, ...alias] = names.split(' ') as [string, ...string[]];
  return LanguageDescription.of({
    name,
    alias,
    // The description keeps the result of a successful load, so later calls share one language.
    load: async () => new LanguageSupport(StreamLanguage.define(await load())),
  });
};

/**
 * Several entries below take their parser from this one module, which the import fetches once.
 */
const clike = () => import('@codemirror/legacy-modes/mode/clike');
const script = () => import('@codemirror/legacy-modes/mode/javascript');

/**
 * Names have to match in full, apart from case, so each spelling that should work must be listed:
 * "py" finds Python, "python2" finds nothing. The name looked up is first trimmed and cut at a
 * space or an opening brace, so "js {1,3}" looks for "js".
 */
const languages = [
  describe('python py python3 ipython', async () => (await import('@codemirror/legacy-modes/mode/python')).python),
  describe('javascript js jsx mjs node', async () => (await script()).javascript),
  describe('typescript ts tsx', async () => (await script()).typescript),
  describe('json jsonc', async () => (await script()).json),
  describe('c h', async () => (await clike()).c),
  describe('cpp c++ cc cxx hpp', async () => (await clike()).cpp),
  describe('java', async () => (await clike()).java),
  describe('csharp c# cs', async () => (await clike()).csharp),
  describe('kotlin kt', async () => (await clike()).kotlin),
  describe('scala', async () => (await clike()).scala),
  describe('go golang', async () => (await import('@codemirror/legacy-modes/mode/go')).go),
  describe('rust rs', async () => (await import('@codemirror/legacy-modes/mode/rust')).rust),
  describe('swift', async () => (await import('@codemirror/legacy-modes/mode/swift')).swift),
  describe('ruby rb', async () => (await import('@codemirror/legacy-modes/mode/ruby')).ruby),
  describe('r', async () => (await import('@codemirror/legacy-modes/mode/r')).r),
  describe('julia jl', async () => (await import('@codemirror/legacy-modes/mode/julia')).julia),
  describe('octave matlab', async () => (await import('@codemirror/legacy-modes/mode/octave')).octave),
  describe('haskell hs', async () => (await import('@codemirror/legacy-modes/mode/haskell')).haskell),
  describe('lua', async () => (await import('@codemirror/legacy-modes/mode/lua')).lua),
  describe('shell sh bash zsh console', async () => (await import('@codemirror/legacy-modes/mode/shell')).shell),
  describe('powershell ps1', async () => (await import('@codemirror/legacy-modes/mode/powershell')).powerShell),
  describe('sql', async () => (await import('@codemirror/legacy-modes/mode/sql')).standardSQL),
  describe('html xml svg', async () => (await import('@codemirror/legacy-modes/mode/xml')).html),
  describe('css', async () => (await import('@codemirror/legacy-modes/mode/css')).css),
  describe('yaml yml', async () => (await import('@codemirror/legacy-modes/mode/yaml')).yaml),
  describe('toml', async () => (await import('@codemirror/legacy-modes/mode/toml')).toml),
  describe('diff patch', async () => (await import('@codemirror/legacy-modes/mode/diff')).diff),
  describe('latex tex', async () => (await import('@codemirror/legacy-modes/mode/stex')).stex),
  describe('dockerfile', async () => (await import('@codemirror/legacy-modes/mode/dockerfile')).dockerFile),
];

/** The colouring for a language's name, loaded on first use; null for one that is not known. */
export const codeLanguage = (name: string): LanguageDescription | null =>
  LanguageDescription.matchLanguageName(languages, name.trim().split(/[\s{]/, 1)[0]!, false);
