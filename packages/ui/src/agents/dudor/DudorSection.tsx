/*
 * Shows two lists of checkboxes over the same extensions and a list of added paths, and writes
 * changes back through the agent. Both lists take their entries from `info`; the second takes its
 * `on` flags from the bare config instead. Changes go through the ask function that belongs to the
 * answer they alter, so each answer is refreshed by its own requests.
 */
import './dudor.css';
import type { ProInfo } from '@lumivane/core/channels';
import { tx } from '@lumivane/core/i18n';
import { useAppStore } from '../../frame/app/index.ts';
import { Row, Section } from '../../kit/controls/index.ts';
import { useAnswer } from '../zarize/index.ts';

interface ChoicesProps {
  label: string;
  extensions: ProInfo['extensions'];
  onChange(id: string, on: boolean): void;
}

/**
 * Holds no state of its own: the count and the boxes both follow `on` in the given list, so a
 * click shows only once the parent passes a changed list.
 */
function Choices({ label, extensions, onChange }: ChoicesProps) {
  return (
    <details className="dudor-extensions">
      <summary>
        {label} <small>{extensions.filter(({ on }) => on).length}</small>
      </summary>
      {extensions.map(({ id, desc, on }) => (
        <label key={id}>
          <input type="checkbox" checked={on} onChange={(event) => onChange(id, event.currentTarget.checked)} />
          {desc}
          <code>{id}</code>
        </label>
      ))}
    </details>
  );
}

/** The extensions that Pi loads: for Dudor, and for Reruvovid's active profile. */
export default function DudorSection() {
  const [info, askInfo] = useAnswer((agent) => agent.proInfo());
  const [bare, askBare] = useAnswer((agent) => agent.bareConfig());
  // True as well while there is no platform, since a missing `viaRemote` is negated. Without it
  // the add button is hidden, and the row with it when there are no paths.
  const onComputer = useAppStore((app) => !app.platform?.viaRemote);
  // Both answers have to be there, as the second list joins them.
  if (!info?.available || !bare) return null;
  const { extensions, paths } = bare.config;

  /** On the profile as it is now, which the section above may have changed. */
  const changeList = (list: 'extensions' | 'paths', entry: string, on: boolean) =>
    void askBare(async (agent) => {
      // Reads the list afresh, because writing back the one in `bare` could undo a change made
      // elsewhere. The entry is taken out before it is added again, so it can't stand twice: with
      // a and b in the list, switching a on gives b, a, and switching it off gives b.
      const others = (await agent.bareConfig()).config[list].filter((other) => other !== entry);
      return agent.setBareConfig({ [list]: on ? [...others, entry] : others });
    });
  return (
    <Section
      title="Dudor"
      note={tx(
        '改动从下一条消息起生效。在 Dudor 的对话里改选 Reruvovid，对话就留在 Pi 上，只用 Reruvovid 配置里的工具和插件。',
      )}
    >
      <Choices
        label={tx('Dudor 的官方插件')}
        extensions={info.extensions}
        onChange={(id, on) => askInfo((agent) => agent.proExtension(id, on).then(agent.proInfo))}
      />
      <Choices
        label={tx('Reruvovid 在 Pi 上用的官方插件')}
        extensions={info.extensions.map((one) => ({ ...one, on: extensions.includes(one.id) }))}
        onChange={(id, on) => changeList('extensions', id, on)}
      />
      {(onComputer || paths.length > 0) && (
        <Row label={tx('Reruvovid 在 Pi 上用的自己的插件')}>
          {onComputer && (
            <button type="button" className="btn s" onClick={() => askBare((agent) => agent.addBarePlugin())}>
              {tx('添加插件…')}
            </button>
          )}
        </Row>
      )}
      {paths.map((path) => (
        <Row key={path} label={<span className="folder-path">{path}</span>}>
          <button type="button" className="btn s red" onClick={() => changeList('paths', path, false)}>
            {tx('移除')}
          </button>
        </Row>
      ))}
    </Section>
  );
}
