/*
 * Shows which separation models are registered, and lets the user say where they lie. Each picker
 * goes through choose, which stores the paths with setSepDirs and then scans with listSepModels;
 * the page draws the outcome from the registry in useAudioTools. The buttons beside an issue run
 * the same pickers as the folder rows, so both ways end in the same state. Scanning needs an open
 * project, while choosing folders doesn't.
 */
import './separation.css';
import { tx } from '@lumivane/core/i18n';
import { useEffect } from 'react';
import { useAppStore } from '../../frame/app/index.ts';
import { Row, Section } from '../../kit/controls/index.ts';
import { currentProject, lackOfEngine, reportMusicError, useMusicSession } from '../session/index.ts';
import { type SeparationModel, type SepDirs, type SepRegistry, useAudioTools } from '../state/index.ts';
import {
  backendLabel,
  fixOf,
  listSepModels,
  loadSepDirs,
  refillSepPicks,
  registryFault,
  setSepDirs,
} from './registry.ts';

type Issue = SepRegistry['issues'][number];

/**
 * Gives an empty list where the platform has no file picker. A picker that fails is reported here,
 * so callers need no error handling of their own.
 */
async function pick(kind: 'folder' | 'json'): Promise<string[]> {
  const picked = useAppStore.getState().platform?.music?.deliver?.pickFiles(kind);
  return (await picked?.catch(reportMusicError)) ?? [];
}

/** Remembers what was chosen, and looks for models there. */
async function choose(kind: 'folder' | 'json', change: (paths: string[]) => Partial<SepDirs>): Promise<void> {
  const paths = await pick(kind);
  // Nothing picked leaves the remembered paths alone; otherwise the pickers below would overwrite
  // them with an empty value.
  if (paths.length === 0) return;
  // Stored before the project is checked, so that a choice made without one is kept for a later
  // scan. The picks of the dialog are refilled only after a scan that gave something.
  setSepDirs(change(paths));
  if (!currentProject()) useAppStore.getState().showToast(tx('已记住文件夹，打开工程后扫描'));
  else if (await listSepModels({ remembered: true })) refillSepPicks();
}

/**
 * The chosen tables replace the former ones, unlike the model folders, which add up.
 */
const pickTables = () => choose('json', (tableFiles) => ({ tableFiles }));
/**
 * Only the first folder counts, as the setting holds a single path.
 */
const pickUvr = () => choose('folder', ([uvrDir = '']) => ({ uvrDir }));
const pickConversions = () => choose('folder', ([conversionsDir = '']) => ({ conversionsDir }));
/**
 * Reads the folders once the picker has closed, so changes made meanwhile are kept. The set drops
 * repeats: with /a remembered, picking /a and /b gives /a and /b.
 */
const addModels = () =>
  choose('folder', (paths) => ({
    modelsDirs: [...new Set([...useAudioTools.getState().sepDirs.modelsDirs, ...paths])],
  }));

interface ActProps {
  act: string;
  label: string;
  disabled: boolean;
  run: () => Promise<void>;
}

/**
 * The click doesn't wait for run, so whatever goes wrong has to be handled inside it.
 */
const Act = ({ act, label, disabled, run }: ActProps) => (
  <button type="button" className="btn s" data-act={act} disabled={disabled} onClick={() => void run()}>
    {label}
  </button>
);

/**
 * How many model names an issue lists before it is cut short: of eight, six are shown, followed by
 * an ellipsis.
 */
const NAMES = 6;

/** Something that the registry lacks, with what settles it. */
export function RegistryIssueRow({ issue, disabled }: { issue: Issue; disabled: boolean }) {
  const { code, message, fixHint, models } = issue;
  const fix = fixOf(code);
  const names = models.slice(0, NAMES).join(tx('、')) + (models.length > NAMES ? ' …' : '');
  return (
    <div className="mu-pt-regissue" data-code={code}>
      <Row label={<span className="mu-pt-bad">{message}</span>} note={[names, fixHint].filter(Boolean).join(' · ')}>
        {fix === 'tables' && (
          <>
            <Act act="fix-tables" label={tx('选择参数表文件…')} disabled={disabled} run={pickTables} />
            <Act act="fix-uvr" label={tx('选择 UVR5 安装目录…')} disabled={disabled} run={pickUvr} />
          </>
        )}
        {fix === 'conversions' && (
          <Act act="fix-conv" label={tx('选择转换目录…')} disabled={disabled} run={pickConversions} />
        )}
      </Row>
    </div>
  );
}

/**
 * A function, so that the text is looked up at the click and not once when the module loads.
 */
const HOW = () => tx('需转换：用 UVR 自带的 convert.py 转成引擎格式，再把输出目录填到「高级 › 转换后的模型目录」');

/**
 * A model counts as usable when it is converted, and that one flag drives the chip, the status
 * attribute and the backend label. The notes appear in the row only for a model that isn't
 * converted, but stay in the chip's tooltip for both.
 */
export function ModelRow({ model }: { model: SeparationModel }) {
  const { sha256, name, path, family, familyLabel, stems, primaryStem, converted, notes } = model;
  // The backend comes from the form of the separation dialog, so a change there shows up here as
  // well.
  const backend = useAudioTools(({ sepForm }) => sepForm.backend);
  // Such a file lacks something else.
  const isNetwork = /\.onnx$/i.test(path);
  return (
    <div className="mu-pt-model" data-model={sha256} data-status={converted ? 'ready' : 'convert'}>
      <Row
        label={<span title={path}>{name}</span>}
        note={
          <>
            {familyLabel ?? family}
            {!converted && notes.map((note) => ` · ${note}`)}
            {stems.length > 0 && (
              <span title={tx('实际输出的分轨')}>
                {stems.map((stem) => (
                  <span key={stem} className={stem === primaryStem ? 'mu-pt-primary' : undefined}>
                    {' · '}
                    {stem}
                  </span>
                ))}
              </span>
            )}
          </>
        }
      >
        {converted && <small title={tx('加速后端')}>{backendLabel(backend)}</small>}
        <span className="mu-pt-chip" data-tone={converted ? 'ok' : 'warn'} title={notes.join('\n') || undefined}>
          {converted ? tx('可用') : tx('需转换')}
        </span>
        {!converted && !isNetwork && (
          <button type="button" className="btn s" onClick={() => useAppStore.getState().showToast(HOW())}>
            {tx('如何转换')}
          </button>
        )}
      </Row>
    </div>
  );
}

/**
 * Removing or clearing a path only changes what is remembered; no scan starts from here, and the
 * models already listed stay until the next one.
 */
function Folders({ dirs }: { dirs: SepDirs }) {
  // An empty string stands for no folder: it hides the clear button and brings the explaining note
  // back.
  const single = (field: 'uvrDir' | 'conversionsDir', label: string, note: string, run: () => Promise<void>) => (
    <Row label={label} note={dirs[field] || note}>
      {dirs[field] && (
        <button type="button" className="btn s" onClick={() => setSepDirs({ [field]: '' })}>
          {tx('清除')}
        </button>
      )}
      <Act act={field} label={tx('选择…')} disabled={false} run={run} />
    </Row>
  );
  return (
    <>
      {dirs.modelsDirs.map((dir) => (
        <Row key={dir} label={dir}>
          <button
            type="button"
            className="btn s"
            title={tx('不再记住（已登记的模型保留）')}
            onClick={() => setSepDirs({ modelsDirs: dirs.modelsDirs.filter((one) => one !== dir) })}
          >
            {tx('移除')}
          </button>
        </Row>
      ))}
      <details>
        <summary className="row">{tx('高级')}</summary>
        {single('uvrDir', tx('UVR5 安装目录'), tx('可选，用来读取模型参数'), pickUvr)}
        {single('conversionsDir', tx('转换后的模型目录'), tx('UVR 模型转换成引擎格式后的输出位置'), pickConversions)}
        <Row
          label={tx('参数表文件')}
          note={dirs.tableFiles.join('\n') || tx('mdx_model_data.json、name_mapper.json 等')}
        >
          <Act act="tableFiles" label={tx('选择…')} disabled={false} run={pickTables} />
        </Row>
      </details>
    </>
  );
}

function Found({ registry }: { registry: SepRegistry }) {
  const { rejected, discovered } = registry;
  // Undefined or null when the registry reports no discovery; empty paths are filtered out, so the
  // section appears only if something was really found.
  const found = discovered && [discovered.uvrDir, discovered.conversionsDir, ...discovered.tableFiles].filter(Boolean);
  return (
    <>
      {rejected.length > 0 && (
        <Section title={tx('不支持的文件')}>
          {rejected.map(({ path, why }) => (
            <Row key={path} label={path} note={why} />
          ))}
        </Section>
      )}
      {found && found.length > 0 && (
        <Section title={tx('自动找到的')}>
          {found.map((path) => (
            <Row key={path} label={path} />
          ))}
        </Section>
      )}
    </>
  );
}

/** The models that take recordings apart: where they lie, and which of them the engine can run. */
export default function RegistrySettings() {
  const { registry, regBusy, regError, sepDirs } = useAudioTools();
  // The value isn't used. The subscription makes the page render again when the connection
  // changes, so that lackOfEngine is asked anew.
  useMusicSession((session) => session.conn);
  const project = useMusicSession((session) => session.project);
  const lack = lackOfEngine('separation');
  // Runs again once a project opens or the engine becomes able to separate, which starts the scan
  // that was held back until then. It has to stand above the early return, because React needs the
  // same hooks in every render.
  useEffect(() => {
    loadSepDirs();
    if (project && lack === null) void listSepModels({ remembered: true });
  }, [project, lack]);
  if (lack !== null) return <Section title={tx('模型登记')} note={lack} />;
  const models = registry?.models ?? [];
  const ready = models.filter(({ converted }) => converted).length;
  // Five models of which three are converted read as 3 usable and 2 to convert.
  const counts = [tx('{n} 个可用', { n: ready }), tx('{n} 个需转换', { n: models.length - ready })].join(' · ');
  const fault = registry && registryFault(registry);
  // The first state that holds wins, so the order matters: a running scan hides the error of the
  // last one, and a fault of the registry comes before the counts.
  const status = () => {
    if (regBusy) return tx('正在扫描模型…');
    if (regError) return tx('登记失败：{e}', { e: regError });
    if (!project) return tx('打开工程后才能扫描');
    if (fault) return fault;
    if (models.length > 0) return counts;
    return sepDirs.modelsDirs.length > 0 ? tx('没扫到模型：文件夹里要有 UVR 的模型文件') : tx('还没有添加模型文件夹');
  };
  // Fixing an issue waits for a project. The button that adds folders checks only regBusy, since
  // choose can remember a folder without one.
  const busy = regBusy || !project;
  return (
    <>
      <Section title={tx('模型登记')} note={status()}>
        <Row
          label={tx('模型文件夹')}
          note={
            sepDirs.modelsDirs.length > 0
              ? tx('里面放着 UVR 模型（.onnx / .pth / .ckpt）')
              : tx('点右上角「添加模型文件夹…」，选一个放着 UVR 模型（.onnx / .pth / .ckpt）的文件夹')
          }
        >
          <Act act="add-models" label={tx('添加模型文件夹…')} disabled={regBusy} run={addModels} />
        </Row>
        <Folders dirs={sepDirs} />
      </Section>
      {registry && registry.issues.length > 0 && (
        <Section title={tx('需要处理')}>
          {registry.issues.map((issue) => (
            <RegistryIssueRow key={issue.code + issue.message} issue={issue} disabled={busy} />
          ))}
        </Section>
      )}
      {models.length > 0 && (
        <Section title={tx('已登记的模型')}>
          {models.map((model) => (
            <ModelRow key={model.sha256} model={model} />
          ))}
        </Section>
      )}
      {registry && <Found registry={registry} />}
    </>
  );
}
