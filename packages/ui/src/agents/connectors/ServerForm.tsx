/*
 * A dialog that edits one server record as plain text fields and saves it through the MCP
 * interface. Arguments and key-value settings become lines when it opens, and `edited` turns them
 * back into a record on submit. A line that can't be parsed, a name already taken and a failed
 * save all end as an error text in the dialog, which then stays open; `onDone(true)` follows only
 * a successful save.
 */
import type { ServerRecord } from '@lumivane/core/channels';
import { tx } from '@lumivane/core/i18n';
import { type FormEvent, useState } from 'react';
import { cleanErrorText } from '../../frame/app/index.ts';
import { FormActions, Modal, Segments } from '../../kit/controls/index.ts';
import { useMcp } from './use-mcp-rows.ts';

interface ServerFormProps {
  /** Absent for a new server. */
  stored?: { name: string; record: ServerRecord };
  /** The names of the application's own servers. */
  taken: string[];
  onDone: (saved: boolean) => void;
}

/**
 * Blank lines are dropped, but blanks around the text of a kept line stay, as they may belong to
 * an argument.
 */
const linesOf = (text: string) => text.split('\n').filter((line) => line.trim());

const pairsText = (pairs: Record<string, string> | undefined, sign: string) =>
  Object.entries(pairs ?? {})
    .map((pair) => pair.join(sign))
    .join('\n');

/**
 * Splits at the first sign only, so a value may hold it too: `A=b=c` gives `A` the value `b=c`. If
 * a key is given twice, the later line wins.
 */
function pairsOf(text: string, sign: string): Record<string, string> {
  const pairs = linesOf(text).map((line) => {
    const at = line.indexOf(sign);
    // `at` is -1 when the sign is missing and 0 when nothing stands before it; both are refused.
    if (at < 1) throw new Error(tx('这一行少了「{sign}」：{line}', { sign, line }));
    return [line.slice(0, at).trim(), line.slice(at + 1).trim()];
  });
  return Object.fromEntries(pairs);
}

/** Makes or edits one of the application's own servers. */
export function ServerForm({ stored, taken, onDone }: ServerFormProps) {
  const mcp = useMcp();
  const record = stored?.record ?? {};
  // A stored `url` decides first: with one, any type other than `sse` opens as `http`; without one
  // the server is a local command.
  const [type, setType] = useState<'stdio' | 'http' | 'sse'>(
    record.url ? (record.type === 'sse' ? 'sse' : 'http') : 'stdio',
  );
  // State without a setter keeps the texts of the first render, against which `edited` checks
  // whether arguments and environment were touched.
  const [initial] = useState({
    name: stored?.name ?? '',
    command: record.command ?? '',
    args: record.args?.join('\n') ?? '',
    env: pairsText(record.env, '='),
    cwd: record.cwd ?? '',
    url: record.url ?? '',
    headers: pairsText(record.headers, ': '),
  });
  const [fields, setFields] = useState(initial);
  const [error, setError] = useState('');
  const name = fields.name.trim();
  // Only the field that the chosen type depends on is tested, so leftovers of the other type don't
  // matter.
  const ready = name !== '' && fields[type === 'stdio' ? 'command' : 'url'].trim() !== '';

  // Takes only the fields of the chosen type, so a change of type drops the settings of the other.
  // It may throw through `pairsOf`, and therefore has to be called inside the `try` of `submit`.
  function edited(): ServerRecord {
    const { command, args, env, cwd, url, headers } = fields;
    // `auth` has no field in this form and is carried over, or saving would lose it.
    if (type !== 'stdio') return { type, url: url.trim(), headers: pairsOf(headers, ':'), auth: record.auth };
    // A value with a line break in it does not survive being read back from lines.
    return {
      command: command.trim(),
      args: args === initial.args ? record.args : linesOf(args),
      env: env === initial.env ? record.env : pairsOf(env, '='),
      cwd: cwd.trim() || undefined,
    };
  }

  async function submit(event: FormEvent): Promise<void> {
    event.preventDefault();
    try {
      // A stored server is itself among `taken`, so its unchanged name has to be let through.
      if (name !== stored?.name && taken.includes(name)) throw new Error(tx('已经有叫「{name}」的服务器了', { name }));
      // The former name goes along, `undefined` for a new server, so that a rename can be told
      // from an addition.
      await mcp.save(name, edited(), stored?.name);
      onDone(true);
    } catch (failure) {
      setError(cleanErrorText(failure));
    }
  }

  // Called as a function and not used as a component: a component defined during render would be a
  // new type each time, and the input would lose focus on every keystroke.
  function field(key: keyof typeof fields, label: string, placeholder = '', rows?: number) {
    const Input = rows ? 'textarea' : 'input';
    return (
      // biome-ignore lint/a11y/noLabelWithoutControl: the field is inside
      <label key={key}>
        <span className="field-label">{label}</span>
        <Input
          className="text-input"
          rows={rows}
          spellCheck={false}
          placeholder={placeholder}
          value={fields[key]}
          onChange={(event) => setFields({ ...fields, [key]: event.currentTarget.value })}
        />
      </label>
    );
  }

  const types = [
    { value: 'stdio', label: tx('本地命令') },
    { value: 'http', label: 'HTTP' },
    { value: 'sse', label: 'SSE' },
  ] as const;
  return (
    <Modal title={stored ? tx('编辑 MCP 服务器') : tx('添加 MCP 服务器')} width={520} onClose={() => onDone(false)}>
      <form className="server-form" onSubmit={submit}>
        {field('name', tx('名字'))}
        <Segments label={tx('连接方式')} value={type} options={types} onChange={setType} />
        {type === 'stdio'
          ? [
              field('command', tx('要运行的命令'), 'npx'),
              field('args', tx('参数（一行一个）'), '', 3),
              field('env', tx('环境变量（一行一个）'), 'NAME=value', 2),
              field('cwd', tx('工作文件夹（可以不填）')),
            ]
          : [
              field('url', tx('网址'), 'https://example.com/mcp'),
              field('headers', tx('请求头（一行一个）'), 'Name: value', 2),
            ]}
        {error && <p role="alert">{error}</p>}
        <FormActions ok={tx('保存')} disabled={!ready} onCancel={() => onDone(false)} />
      </form>
    </Modal>
  );
}
