/*
 * Keeps the remembered model folders, asks the engine for its models and turns the loosely typed
 * reply into the registry that the form works with. Folders go from the preference into `sepDirs`
 * in the shared store and from there into the requests of `listSepModels`; the last good reply
 * comes back through `normalizeSepRegistry`. `refillSepPicks` is a separate call, to be made after
 * a new list, and brings the form's choices in line with it.
 */
import { getLang, tx } from '@lumivane/core/i18n';
import { preference } from '../../kit/preferences/index.ts';
import { currentProject, type Fields, fieldsOf, listOf, textOf, textsOf, tryProjectTool } from '../session/index.ts';
import {
  type ModelRole,
  type SeparationForm,
  type SeparationModel,
  type SepDirs,
  type SepRegistry,
  setSeparation,
  useAudioTools,
} from '../state/index.ts';
import { stemNames } from './request.ts';

const readDirs = (stored: unknown): SepDirs => {
  const { uvrDir, conversionsDir, tableFiles, modelsDirs } = fieldsOf(stored) ?? {};
  return {
    uvrDir: textOf(uvrDir),
    conversionsDir: textOf(conversionsDir),
    tableFiles: textsOf(tableFiles),
    modelsDirs: textsOf(modelsDirs),
  };
};

/**
 * `readDirs` gives the default as well as reading what is stored, so both have the same four
 * fields.
 */
const remembered = preference<SepDirs>('music-separation-folders', readDirs(undefined), readDirs);

export const loadSepDirs = (): void => useAudioTools.setState({ sepDirs: remembered.get() });

export function setSepDirs(change: Partial<SepDirs>): void {
  // A field that the change leaves out keeps its stored value.
  remembered.set({ ...remembered.get(), ...change });
  loadSepDirs();
}

function readModel(fields: Fields): SeparationModel | null {
  const sha256 = textOf(fields.sha256);
  // Choices, requests and lookups go by the hash, so an entry without one is dropped.
  if (!sha256) return null;
  const path = textOf(fields.path);
  const familyLabel = textOf(fields.familyLabel);
  // Without a name, the last part of the path serves, after either kind of slash: `/m/old.pth`
  // gives `old.pth`. An empty path splits into one empty string, which leads on to the first
  // twelve characters of the hash.
  return {
    sha256,
    path,
    name: textOf(fields.name) || path.split(/[\\/]/).at(-1) || sha256.slice(0, 12),
    family: textOf(fields.family),
    ...(familyLabel && { familyLabel }),
    stems: textsOf(fields.stems),
    primaryStem: textOf(fields.primaryStem),
    converted: fields.converted === true,
    notes: textsOf(fields.notes),
  };
}

const rejection = (fields: Fields) => ({ path: textOf(fields.path), why: textOf(fields.why) || textOf(fields.reason) });

/** What the engine tells of its models, in the order in which they are shown. */
export function normalizeSepRegistry(reply: unknown): SepRegistry {
  const fields = fieldsOf(reply) ?? {};
  const models = listOf(fields.models).flatMap((model) => readModel(model) ?? []);
  const { compare } = new Intl.Collator(getLang());
  // Converted models come first: if only `b` is converted, the difference is 1 and `b` moves
  // ahead. `defaultModel` takes the first match, so this order also decides which model becomes a
  // default.
  models.sort((a, b) => Number(b.converted) - Number(a.converted) || compare(a.name, b.name));
  // Serves to leave out unrecognized files whose hash belongs to a listed model.
  const known = new Set(models.map(({ sha256 }) => sha256));
  // The import lists may sit under `imports` or at the top level of the reply.
  const imports = fieldsOf(fields.imports) ?? fields;
  // A folder with an error stays in `attached` and is also named among the rejections.
  const folders = listOf(fields.attached);
  const discovered = fieldsOf(fields.discovered);
  const registry = textOf(fields.registry);
  return {
    models,
    rejected: [
      ...listOf(imports.unrecognized)
        .filter(({ sha256 }) => !known.has(textOf(sha256)))
        .map(rejection),
      ...listOf(imports.skipped).map(rejection),
      ...folders.flatMap(({ dir, path, error }) =>
        textOf(error) ? [{ path: textOf(dir) || textOf(path), why: textOf(error) }] : [],
      ),
    ],
    attached: folders.map(({ dir, path }) => textOf(dir) || textOf(path)),
    ...(registry && { registry }),
    discovered: discovered && {
      tableFiles: textsOf(discovered.tableFiles),
      uvrDir: textOf(discovered.uvrDir) || null,
      conversionsDir: textOf(discovered.conversionsDir) || null,
      searched: textsOf(discovered.searched),
    },
    issues: listOf(fields.issues).flatMap(({ code, message, fixHint, params }) => {
      if (!textOf(message)) return [];
      const models = textsOf(fieldsOf(params)?.models);
      return [
        { code: textOf(code), message: textOf(message), ...(textOf(fixHint) && { fixHint: textOf(fixHint) }), models },
      ];
    }),
  };
}

/** Lets the engine look for models, in the remembered folders too. True when every request has succeeded. */
export async function listSepModels({ remembered: withDirs = false } = {}): Promise<boolean> {
  // Leaves before `regBusy` is set, so nothing stays marked as busy.
  if (!currentProject()) return false;
  useAudioTools.setState({ regBusy: true, regError: null });
  const { uvrDir, conversionsDir, tableFiles, modelsDirs } = useAudioTools.getState().sepDirs;
  // May be `false`, and spreading that adds no fields; empty folders are left out too.
  const base = withDirs && {
    ...(uvrDir && { uvrDir }),
    ...(conversionsDir && { conversionsDir }),
    ...(tableFiles.length > 0 && { tableFiles }),
  };
  const folders = withDirs ? modelsDirs : [];
  // A request carries one `modelsDir`, so folders 1, 2 and 3 make three requests with the same
  // other fields. Without folders one request still goes out.
  const requests = folders.length > 0 ? folders.map((modelsDir) => ({ ...base, modelsDir })) : [{ ...base }];
  const failures: string[] = [];
  let last: unknown;
  for (const request of requests) {
    const answer = await tryProjectTool('tessik_list_sep_models', request);
    // Each good answer replaces the one before; they are not merged.
    if (answer?.ok) last = answer.r;
    else failures.push(answer?.message ?? tx('音乐引擎正在重新启动'));
  }
  // When no request has succeeded, `registry` is left out and the former list stays.
  useAudioTools.setState({
    regBusy: false,
    regError: failures.length > 0 ? failures.join('\n') : null,
    ...(last !== undefined && { registry: normalizeSepRegistry(last) }),
  });
  return failures.length === 0;
}

/** By what a model is taken for a task: its name and family, or a stem that it gives. */
const ROLES: Record<ModelRole, (model: SeparationModel) => boolean> = {
  model: ({ stems }) => stems.length > 1,
  main: ({ stems }) => stems.some((stem) => /vocal/i.test(stem)),
  splitter: ({ name, family }) => /karaoke|backing|bve/i.test(`${name} ${family}`),
  deverber: ({ name, family }) => /reverb|echo/i.test(`${name} ${family}`),
  denoiser: ({ name, family }) => /noise/i.test(`${name} ${family}`),
};

const usable = (models: readonly SeparationModel[]) => models.filter(({ converted }) => converted);

/**
 * The empty string stands for no match, and `separationRequest` gives null when its mode needs
 * that model.
 */
const defaultModel = (models: readonly SeparationModel[], role: ModelRole): string =>
  usable(models).find(ROLES[role])?.sha256 ?? '';

/** Gives every choice of the form a model that the engine can run. */
export function refillSepPicks(): void {
  const { registry, sepForm } = useAudioTools.getState();
  const models = registry?.models ?? [];
  const runs = new Set(usable(models).map(({ sha256 }) => sha256));
  // A choice that can still run is kept without a test against its role, so an unusual pick by the
  // user survives.
  const refill = (model: string, role: ModelRole) => (runs.has(model) ? model : defaultModel(models, role));
  const roles = Object.entries(sepForm.pick) as [ModelRole, string][];
  // Steps of a chain have no role of their own, so they fall back to a model that gives vocals.
  setSeparation({
    pick: Object.fromEntries(roles.map(([role, model]) => [role, refill(model, role)])) as SeparationForm['pick'],
    chain: sepForm.chain.map((step) => ({ ...step, model: refill(step.model, 'main') })),
  });
}

/** Codes of issues that the right folder or file settles. */
export const fixOf = (code: string): 'tables' | 'conversions' | null => {
  // Tables go first: a code that fits both patterns, such as `convert_params`, counts as `tables`.
  if (/table|param/i.test(code)) return 'tables';
  return /conver/i.test(code) ? 'conversions' : null;
};

/** Why a search has found files, but no model that can run. */
export function registryFault({ models, rejected, issues }: SepRegistry): string | null {
  if (models.some(({ converted }) => converted)) return null;
  if (issues.some(({ code }) => fixOf(code) === 'tables')) return tx('登记失败：没找到参数表');
  // Models that were found but not converted give null here, and so does an empty reply.
  return models.length === 0 && rejected.length > 0 ? tx('登记失败，原因见下方') : null;
}

/** What models run on, by the choice or the engine's answer: by itself it takes the processor. */
export const backendLabel = (backend: string): string => (backend === 'gpu' ? tx('显卡') : tx('处理器'));

export interface StemIssue {
  /** `place`, or `chain` with the step's index. */
  where: string;
  message: string;
}

/** Stems that the form names and the chosen models don't have. */
export function stemIssues(form: SeparationForm, models: readonly SeparationModel[]): StemIssue[] {
  const check = (where: string, sha256: string, names: string[]): StemIssue[] => {
    const model = models.find((one) => one.sha256 === sha256);
    // Without the model there are no stems to compare with, so an unknown hash raises no issue.
    if (!model) return [];
    const has = (name: string) => model.stems.some((stem) => stem.toLowerCase() === name.toLowerCase());
    return names
      .filter((name) => !has(name))
      .map((stem) => ({
        where,
        message: tx('「{stem}」不在 {model} 的茎里，它的茎是：{stems}', {
          stem,
          model: model.name,
          stems: model.stems.join(' / '),
        }),
      }));
  };
  if (form.mode === 'stems') return check('place', form.pick.model, stemNames(form.placeStems));
  if (form.mode !== 'chain') return [];
  // `keep` is taken as one name and not split at blanks. If a model gives `Vocals` and
  // `Instrumental`, `vocals` passes and `drums` in the second step is reported at `chain1`.
  return form.chain.flatMap(({ model, keep }, index) =>
    check(`chain${index}`, model, keep.trim() ? [keep.trim()] : []),
  );
}
