import { isRecord, listOf } from '../formats/index.ts';
import { REFUSALS, TessikError } from './errors.ts';
import { cleanLibraryArgs, LIBRARY_TOOL_NAMES } from './library-args.ts';
import type { Texts } from './requests.ts';

/** What an agent's call is judged by. */
export interface PathRules {
  /** The project's folder; relative paths are taken against it. */
  dir: string;
  /** The folder of installed sounds, if there is one. */
  libraryRoot?: string | undefined;
  /** Folders of the user's own that the sound library uses where they lie. */
  mounts?: readonly string[] | undefined;
  /** Path arguments as the tool's description lists them. */
  pathParams?: readonly string[] | undefined;
  lang?: keyof Texts;
}

/** Tools that take loops, which may also lie in the sound library or in one of its packs. */
const LOOP_TOOLS = new Set([
  'tessik_find_loops',
  'tessik_slice_audio',
  'tessik_analyze_loop',
  'tessik_set_loop_mode',
  'tessik_quick_sampler',
  'tessik_preview_loop',
  'tessik_loop_library',
]);

/** Tools that take any sound as a list of sounds names it. */
const SOUND_TOOLS = new Set([...LOOP_TOOLS, 'tessik_probe_voicebank']);

/** The song's own files. Only the engine writes them, and no tool reads them. */
const SONG_FILE = /\.tessik(?:\.history)?\.json$/i;

/** Arguments with a rule of their own. */
const HANDLED: Record<string, readonly string[]> = {
  tessik_analyze_audio: ['audioPath', 'subtitlePaths'],
  tessik_bounce_and_probe: ['outDir'],
  tessik_list_assets: ['dirs'],
  tessik_mount_asset: ['path'],
};

const DRIVE = /^(?:[A-Za-z]:(?=[\\/])|[\\/]{2}[^\\/]+[\\/]+[^\\/]+)/;
const isWindows = (dir: string) => DRIVE.test(dir) && !/^\/[^/]/.test(dir);

const isAbsolutePath = (path: string, windows = false): boolean =>
  path.startsWith('/') || (windows && (path.startsWith('\\') || DRIVE.test(path)));

/** The absolute path, with `.` and `..` folded; as text, without a look at the disk. */
export function resolveIn(dir: string, path: string): string {
  const windows = isWindows(dir);
  const home = windows ? (DRIVE.exec(dir)?.[0] ?? '') : '';
  const drive = windows ? (DRIVE.exec(path)?.[0] ?? home) : '';
  const whole = isAbsolutePath(path, windows) ? path : `${dir}/${path}`;
  const parts: string[] = [];
  for (const part of whole.slice(DRIVE.test(whole) && windows ? drive.length : 0).split(windows ? /[\\/]+/ : /\/+/)) {
    if (part === '..') parts.pop();
    else if (part !== '' && part !== '.') parts.push(part);
  }
  const separator = windows ? '\\' : '/';
  return drive + separator + parts.join(separator);
}

export function liesIn(dir: string, path: string): boolean {
  const [folder, target] = [resolveIn(dir, dir), resolveIn(dir, path)];
  const separator = isWindows(dir) ? '\\' : '/';
  return target === folder || target.startsWith(folder.endsWith(separator) ? folder : folder + separator);
}

/** `pack:path`, a file in a pack of the instrument library. */
export function isPackRef(text: string): boolean {
  const colon = text.indexOf(':');
  if (colon <= 0 || isAbsolutePath(text, true)) return false;
  const pack = text.slice(0, colon);
  const rest = text.slice(colon + 1);
  if (pack === '..' || /[\\/]/.test(pack)) return false;
  return rest !== '' && !isAbsolutePath(rest, true) && !rest.split(/[\\/]/).includes('..');
}

function refuse(lang: keyof Texts = 'zh', zh: string, en: string): never {
  throw new TessikError(REFUSALS.pathRefused, lang === 'zh' ? zh : en);
}

/** `name`, `name.field`, or `name[].field` for each record of a list. */
const partsOf = (param: string) => param.split(/(?:\[\])?\./) as [name: string, field?: string];

/**
 * The arguments of a music tool as an agent may give them: paths checked and made absolute, folders set that the host
 * decides, and left out what only the user may say. Throws a text for the model.
 */
export function prepareArgs(tool: string, given: Record<string, unknown>, rules: PathRules): Record<string, unknown> {
  if (LIBRARY_TOOL_NAMES.has(tool)) return cleanLibraryArgs(tool, given);
  const { dir, libraryRoot, mounts = [], lang, pathParams = [] } = rules;
  const sounds = libraryRoot ? [libraryRoot, ...mounts] : mounts;
  const args = { ...given };
  for (const path of pathValues(args, pathParams))
    if (typeof path === 'string' && SONG_FILE.test(resolveIn(dir, path)))
      refuse(
        lang,
        `这是工程文件本身，工具不能读写它：换一个文件名（${path}）`,
        `This is the song's own file, which no tool may read or write: choose another name (${path})`,
      );
  const inProject = (value: unknown): value is string =>
    typeof value === 'string' && value !== '' && liesIn(dir, value);
  const inLibrary = (value: unknown): value is string =>
    typeof value === 'string' && value !== '' && sounds.some((root) => liesIn(root, resolveIn(dir, value)));
  const absolute = (value: string) => resolveIn(dir, value);

  if (tool === 'tessik_analyze_audio') {
    if (!inProject(args.audioPath))
      refuse(
        lang,
        'audioPath 要在工程文件夹里：先让用户把音频放进工程文件夹',
        'audioPath must be inside the project folder: ask the user to put the audio file in the project folder first',
      );
    args.audioPath = absolute(args.audioPath as string);
    if (args.subtitlePaths !== undefined) {
      const paths = listOf(args.subtitlePaths);
      if (!paths.every(inProject))
        refuse(lang, 'subtitlePaths 要在工程文件夹里', 'subtitlePaths must be inside the project folder');
      args.subtitlePaths = (paths as string[]).map(absolute);
    }
  }
  if (tool === 'tessik_bounce_and_probe') args.outDir = resolveIn(dir, 'bounces');
  if (tool === 'tessik_list_assets' && args.dirs !== undefined) {
    const dirs = listOf(args.dirs);
    if (!dirs.every((one) => inProject(one) || inLibrary(one)))
      refuse(lang, 'dirs 只能是工程文件夹里的目录', 'dirs may only name directories inside the project folder');
    args.dirs = (dirs as string[]).map(absolute);
  }
  if (tool === 'tessik_mount_asset') checkMount(args, rules, inProject, inLibrary);
  if (tool === 'tessik_set_voice_conversion') delete args.consent;

  const loops = LOOP_TOOLS.has(tool);
  /** The path as the engine gets it; nothing when it may not be named. */
  const accepted = (value: unknown): string | undefined => {
    if (loops && typeof value === 'string' && isPackRef(value)) return value;
    if (inProject(value)) return absolute(value);
    const isAbsolute = typeof value === 'string' && isAbsolutePath(value, isWindows(dir));
    return SOUND_TOOLS.has(tool) && isAbsolute && inLibrary(value) ? absolute(value) : undefined;
  };
  for (const param of pathParams) {
    if (HANDLED[tool]?.includes(param)) continue;
    const [name, field] = partsOf(param);
    const value = args[name];
    if (value === undefined || value === null) continue;
    if (field === undefined) {
      const values = (Array.isArray(value) ? value : [value]).map(accepted);
      if (values.includes(undefined)) refuseParam(param, loops, lang);
      args[name] = Array.isArray(value) ? values : values[0];
    } else {
      const checked = (item: unknown) => {
        if (!isRecord(item) || item[field] === undefined || item[field] === null) return item;
        return { ...item, [field]: accepted(item[field]) ?? refuseParam(param, false, lang) };
      };
      args[name] = Array.isArray(value) ? value.map(checked) : checked(value);
    }
  }
  return args;
}

function refuseParam(param: string, loops: boolean, lang?: keyof Texts): never {
  if (!loops) refuse(lang, `${param} 要在工程文件夹里`, `${param} must be inside the project folder`);
  refuse(
    lang,
    `${param} 要在工程文件夹或音源库里（乐器库的包写成 包名:包内路径）`,
    `${param} must be inside the project folder or the sound library (library packs as pack:path)`,
  );
}

function checkMount(
  args: Record<string, unknown>,
  { dir, lang }: PathRules,
  inProject: (value: unknown) => boolean,
  inLibrary: (value: unknown) => boolean,
): void {
  const { type, path } = args;
  if (typeof type === 'string' && ['clap', 'vst3'].includes(type.toLowerCase()))
    refuse(lang, '现在还不能挂第三方插件（clap / vst3）', 'Third-party plugins (clap / vst3) cannot be mounted yet');
  for (const name of ['pluginId', 'role', 'macroMap', 'probe']) delete args[name];
  if (typeof path !== 'string' || path === '' || inProject(path)) return;
  if (!isAbsolutePath(path, isWindows(dir)))
    refuse(lang, 'path 要在工程文件夹里', 'path must be inside the project folder');
  if (!inLibrary(path))
    refuse(
      lang,
      'path 要在工程文件夹或音源库里（用 tessik_list_assets 给的路径）',
      'path must be inside the project folder or the sound library (use a path given by tessik_list_assets)',
    );
}

/** The path values of a call, as its tool's description lists them. */
export function pathValues(args: Record<string, unknown>, pathParams: readonly string[]): unknown[] {
  return pathParams.flatMap((param) => {
    const [name, field] = partsOf(param);
    const value = args[name];
    if (value === undefined || value === null) return [];
    if (field === undefined) return Array.isArray(value) ? value : [value];
    return (Array.isArray(value) ? value : [value])
      .filter(isRecord)
      .map((item) => item[field])
      .filter((one) => one !== undefined && one !== null);
  });
}

/** Whether every path of a prepared call lies in the project's folder, or in a pack of the library. */
export const pathsInProject = (args: Record<string, unknown>, pathParams: readonly string[], dir: string): boolean =>
  pathValues(args, pathParams).every(
    (value) => typeof value === 'string' && value !== '' && (isPackRef(value) || liesIn(dir, value)),
  );

/**
 * The paths that an agent's commands bring into the song. References go back whole with each change of their list, so
 * those that the user has chosen elsewhere may stay on it.
 */
export function newPathsOf(commands: readonly unknown[], references: readonly { path: string }[] = []): string[] {
  const known = new Set(references.map(({ path }) => path));
  return commands.flatMap((command) => {
    const paths = pathsOfCommands(command);
    return isRecord(command) && command.cmd === 'setMetadata' ? paths.filter((path) => !known.has(path)) : paths;
  });
}

/** Every path that commands name, wherever it stands: the fields called `path`, and those that end so. */
export function pathsOfCommands(value: unknown): string[] {
  if (Array.isArray(value)) return value.flatMap(pathsOfCommands);
  if (!isRecord(value)) return [];
  return Object.entries(value).flatMap(([name, one]) =>
    typeof one === 'string' && /(^p|P)ath$/.test(name) ? [one] : pathsOfCommands(one),
  );
}
