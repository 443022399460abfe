// Runs inside Pi, copied there alone: it may import only Node's modules and Pi's types.
import { spawn } from 'node:child_process';
import { readFileSync } from 'node:fs';
import type { ExtensionAPI, ToolDefinition } from '@earendil-works/pi-coding-agent';

type Declaration = Pick<ToolDefinition, 'name' | 'label' | 'description' | 'parameters' | 'executionMode'>;

const APPROVAL = 'lumivane:approval';
const TOOL = 'lumivane:tool';
const READY = 'lumivane-bridge';
const READING = ['read', 'grep', 'find', 'ls'];
const GUARDED = [...READING, 'bash', 'edit', 'write'];
const OUTPUT_LIMIT = 50_000;
/** Seconds. Pi would wait for ever for a command that opens an editor, unless the model sets a limit. */
const LONGEST_RUN = 600;

/** The tool `rg` hands its arguments to a shell as they are, so it is judged as the line that will run. */
function asGuarded(tool: string, input: Record<string, unknown>) {
  if (tool !== 'rg') return { tool: tool === 'powershell' ? 'bash' : tool, input };
  // A pattern `foo` with the glob `*.ts` and no path becomes `rg --line-number --color=never
  // --glob *.ts foo .`. Nothing gets quoted here, so that the approval shows the words as the
  // shell will read them.
  const words = ['rg --line-number --color=never', ...(input.glob ? ['--glob', input.glob] : []), input.pattern];
  return { tool: 'bash', input: { command: [...words, input.path || '.'].join(' ') } };
}

/**
 * Tools outside GUARDED pass at once, which includes those of `relayTool` under other names. The
 * rest either pass through `limit` or come back as a block with a reason that the model can read.
 */
function guardCalls(pi: ExtensionAPI): void {
  pi.on('tool_call', async ({ toolCallId: id, toolName, input }, context) => {
    const call = asGuarded(toolName, input as Record<string, unknown>);
    if (!GUARDED.includes(call.tool)) return;
    // Changes the input in place, so the tool itself runs with the limit. It goes by the original
    // tool name, since `rg` is judged as `bash` but gets no timeout from here. A timeout that the
    // model gave stays.
    const limit = () => {
      if (toolName === 'bash' || toolName === 'powershell')
        Object.assign(input, { timeout: input.timeout ?? LONGEST_RUN });
    };
    // With no one to ask, reading tools pass, and a shell command passes only when LUMIVANE_BOXED
    // is `1`. `edit` and `write` are refused even then.
    if (!context.hasUI) {
      if (READING.includes(call.tool) || (call.tool === 'bash' && process.env.LUMIVANE_BOXED === '1')) return limit();
      return {
        block: true,
        reason: 'Subagents cannot do this: it needs the user’s approval. Hand it back to the main agent.',
      };
    }
    // The answer is a small protocol: an empty string allows the call, other text is the reason
    // for refusing it, and undefined counts as a denial. Any change to it must be made on the side
    // that answers too.
    const refusal = await context.ui.input(APPROVAL, JSON.stringify({ id, ...call }));
    return refusal === '' ? limit() : { block: true, reason: refusal ?? 'The user denied this operation' };
  });
}

/** Encoded, a longer one would not fit into a line of Windows. */
const LONGEST_COMMAND = 10_000;
/**
 * Goes before the command in both forms. The output must be UTF-8 because `runPowerShell` decodes
 * both streams as such, and PowerShell before version 6 needs a default of its own for the files
 * that cmdlets write.
 */
const SET_UP = `$ProgressPreference='SilentlyContinue'
$OutputEncoding=[Console]::OutputEncoding=New-Object Text.UTF8Encoding $false
if ($PSVersionTable.PSVersion.Major -lt 6) { $PSDefaultParameterValues['*:Encoding']='utf8' }`;
/** The last lines make the exit code that of the command. */
const FROM_INPUT = `$LumivaneLine=(New-Object IO.StreamReader([Console]::OpenStandardInput(), [Text.Encoding]::UTF8)).ReadToEnd()
Invoke-Expression "$LumivaneLine\`n\`n\`$LumivaneFailed=-not \`$?"
if ($LumivaneFailed) { Get-Item 'lumivane:' -ErrorAction Ignore }`;
/** How long what a command has left running may hold its output after a stop. */
const LINGER_MS = 500;

function runPowerShell(shell: string, command: string, seconds?: number, signal?: AbortSignal): Promise<string> {
  const isLong = command.length > LONGEST_COMMAND;
  // PowerShell expects base64 over UTF-16LE, which makes 10,000 plain characters into 20,000 bytes
  // and then 26,668 digits, near the 32,767 that Windows allows for a command line. A longer
  // command goes through stdin, and only the short reader FROM_INPUT is encoded.
  const encoded = Buffer.from(`${SET_UP}\n${isLong ? FROM_INPUT : command}`, 'utf16le').toString('base64');
  const options = ['-NoProfile', '-NonInteractive', '-InputFormat', 'None', '-EncodedCommand', encoded];
  const child = spawn(shell, options, { stdio: ['pipe', 'pipe', 'pipe'], windowsHide: true });
  // A shell that ends before it has read its input would raise an error on the pipe, and without a
  // listener that would bring down the process. Closing the pipe also keeps a command from waiting
  // for input.
  child.stdin.on('error', () => {}).end(isLong ? command : '');
  // Serves both the timeout and the abort. On Windows `taskkill /T` ends the children too, where
  // `kill` would reach only the shell. The streams are destroyed a little later because `close`
  // waits for them, and a surviving child that holds them would keep the promise pending.
  function stop(): void {
    const taskkill = `${process.env.SystemRoot}\\System32\\taskkill.exe`;
    if (process.platform !== 'win32' || !child.pid) child.kill();
    else spawn(taskkill, ['/pid', String(child.pid), '/T', '/F'], { windowsHide: true }).on('error', () => {});
    setTimeout(() => [child.stdout, child.stderr].map((stream) => stream.destroy()), LINGER_MS);
  }
  const timer = seconds ? setTimeout(stop, seconds * 1000) : undefined;
  signal?.addEventListener('abort', stop);
  let output = '';
  // Both streams go into one text in the order of arrival, and only its end is kept. Setting the
  // encoding lets a character that is split between two chunks come out whole.
  for (const stream of [child.stdout, child.stderr])
    stream.setEncoding('utf8').on('data', (text) => (output = (output + text).slice(-OUTPUT_LIMIT)));
  return new Promise<string>((resolve, reject) => {
    const fail = (reason: string) => reject(new Error(`${output}\n\n${reason}`.trim()));
    child.on('error', ({ message }) => fail(message));
    child.on('close', (code, name) =>
      code === 0 ? resolve(output.trim() || '(no output)') : fail(`Command exited with code ${code ?? name}`),
    );
  }).finally(() => {
    // Runs after success and failure alike. A timer left over would call `stop` for a process that
    // has ended, whose number may belong to another by then.
    clearTimeout(timer);
    signal?.removeEventListener('abort', stop);
  });
}

/**
 * The tool keeps the name `bash`, so `guardCalls` asks for approval and sets the timeout for it as
 * for a shell.
 */
function replaceBash(pi: ExtensionAPI, shell: string): void {
  const properties = {
    command: { type: 'string', description: 'PowerShell command to run' },
    timeout: { type: 'number', description: 'Timeout in seconds' },
  };
  pi.registerTool({
    name: 'bash',
    label: 'PowerShell',
    description: `Run a PowerShell command in the current working directory. This computer runs Windows without bash, so the command must be PowerShell, not bash. Output is limited to the last ${OUTPUT_LIMIT} characters. Optionally give a timeout in seconds.`,
    parameters: { type: 'object', properties, required: ['command'] } as Declaration['parameters'],
    async execute(_id, given, signal) {
      const { command, timeout } = given as { command: string; timeout?: number };
      return { content: [{ type: 'text', text: await runPowerShell(shell, command, timeout, signal) }], details: {} };
    },
  });
}

/**
 * The tool does its work on the other side of the UI channel: its name and arguments go out as
 * JSON, and an object with `content` or `error` comes back. With placeholders, what the model
 * wrote is put under `written` beside them, and only that part is sent on.
 */
function relayTool(pi: ExtensionAPI, { placeholders, ...declaration }: Declaration & { placeholders?: object }): void {
  pi.registerTool({
    ...declaration,
    ...(placeholders && { prepareArguments: (written) => ({ ...placeholders, written }) }),
    async execute(_id, given, _signal, _onUpdate, context) {
      const args = placeholders ? (given as { written: unknown }).written : given;
      if (!context.hasUI) throw new Error('This tool is only available to the main agent.');
      const answer = await context.ui.input(TOOL, JSON.stringify({ name: declaration.name, args }));
      // An input closed without an answer becomes the error `cancelled`, so it never looks like an
      // empty result.
      const { content = [], error } = JSON.parse(answer ?? '{"error":"cancelled"}');
      if (error !== undefined) throw new Error(error);
      return { content, details: {} };
    },
  });
}

/** Pi leaves an unfinished reply out of all later requests. The user has read its words, and may refer to them. */
function keepUnfinished(pi: ExtensionAPI): void {
  // Only the text blocks survive, joined into one, so a half-written tool call is dropped with the
  // rest. A reply without any text keeps its content and its stop reason.
  pi.on('context', ({ messages }) => {
    for (const message of messages) {
      if (message.role !== 'assistant' || !['aborted', 'error'].includes(message.stopReason)) continue;
      const text = message.content.map((block) => (block.type === 'text' ? block.text : '')).join('');
      if (text.trim())
        Object.assign(message, { content: [{ type: 'text', text }], stopReason: 'stop', responseId: undefined });
    }
  });
}

/**
 * The ready command is registered last on purpose: if the tools file can't be read or parsed, the
 * error ends this function first, and the command stays unlisted.
 */
export default function bridge(pi: ExtensionAPI): void {
  const { LUMIVANE_PWSH: shell, LUMIVANE_TOOLS: toolsFile } = process.env;
  guardCalls(pi);
  keepUnfinished(pi);
  if (shell) replaceBash(pi, shell);
  if (toolsFile) for (const declaration of JSON.parse(readFileSync(toolsFile, 'utf8'))) relayTool(pi, declaration);
  // The application gives no prompt to a Pi that does not list this command.
  pi.registerCommand(READY, { handler: async () => {} });
}
