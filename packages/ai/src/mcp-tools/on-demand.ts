// Two tools that stand for all, where declaring each would cost too much on every request.
import type { AgentTool } from '@earendil-works/pi-agent-core';
import { validateToolArguments } from '@earendil-works/pi-ai';
import { isRecord, parseJson } from '@lumivane/core/formats';
import { mt } from '@lumivane/core/i18n';
import { checkedSchema, parameters, text, texts } from '../tool-schema/index.ts';
import { mcpSummaryLines } from './summary-lines.ts';
import { type Args, bounded, fullName, type McpPort, type McpTool, runTool, titleOf } from './tool.ts';

/**
 * Limits the description alone; the schema below it is cut only by `bounded`, together with the
 * whole answer.
 */
const MAX_DESCRIPTION = 4000;
const MAX_SHORT_DESCRIPTION = 120;
const MAX_SIMILAR = 5;

/**
 * The cut counts UTF-16 units and may split a surrogate pair; `toWellFormed` replaces the lone
 * half. With the ellipsis the result can be one unit longer than `most`.
 */
const cut = (words: string, most: number) => (words.length > most ? `${words.slice(0, most).toWellFormed()}…` : words);
/**
 * Underscores and punctuation separate words, and single characters are dropped: `get_page` gives
 * `get` and `page`.
 */
const wordsOf = (name: string): string[] => name.toLowerCase().match(/[\p{L}\d]{2,}/gu) ?? [];

/**
 * Ranks tools by how many of the asked words occur anywhere in their names; ties keep the list's
 * order. For `get_page`, `get_Page` scores 2 and `other` drops out with 0. With no match the
 * result is an empty string, which the callers test for.
 */
function similarNames(asked: string, tools: McpTool[]): string {
  const words = wordsOf(asked);
  return tools
    .map(({ name }) => ({ name, shared: words.filter((word) => name.toLowerCase().includes(word)).length }))
    .filter(({ shared }) => shared > 0)
    .sort((a, b) => b.shared - a.shared)
    .slice(0, MAX_SIMILAR)
    .map(({ name }) => name)
    .join(', ');
}

/**
 * Matches the server's name exactly and never returns an empty list: an unknown server throws,
 * naming those that exist.
 */
function toolsOf(all: McpTool[], server: string): McpTool[] {
  const own = all.filter((tool) => tool.server === server);
  if (own.length > 0) return own;
  const known = [...new Set(all.map((tool) => tool.server))].join(', ');
  throw new Error(
    mt(`没有 MCP 服务器「${server}」。现有的：${known}`, `There is no MCP server "${server}". There are: ${known}`),
  );
}

/**
 * An exact name goes first, so tools that differ only in case can both be reached. A miss becomes
 * a section of the answer instead of an error, so the other names asked for are still described.
 */
function describeOne(server: string, asked: string, tools: McpTool[]): string {
  const tool =
    tools.find(({ name }) => name === asked) ?? tools.find(({ name }) => name.toLowerCase() === asked.toLowerCase());
  if (tool) {
    const description = cut(tool.description, MAX_DESCRIPTION) || mt('（没有说明）', '(no description)');
    return `## ${titleOf(tool)}\n${description}\ninputSchema: ${JSON.stringify(tool.inputSchema)}`;
  }
  const similar = similarNames(asked, tools);
  const hint = similar
    ? mt(`相近的：${similar}`, ` Similar: ${similar}`)
    : mt('不给 tools 可以列出全部', ' Omit `tools` to list them all.');
  return `## ${server} · ${asked}\n${mt('没有这个工具。', 'No such tool.')}${hint}`;
}

/**
 * The server is resolved before anything else, so an unknown one throws whether or not names were
 * given. Without names it lists every tool of that server.
 */
function describe(all: McpTool[], server: string, names: string[]): string {
  const tools = toolsOf(all, server);
  if (names.length > 0) return [...new Set(names)].map((name) => describeOne(server, name, tools)).join('\n\n');
  const lines = tools.map(({ name, description }) => {
    // Line breaks in a description would break the list of one tool per line.
    const short = cut(description.trim().replace(/\s+/g, ' '), MAX_SHORT_DESCRIPTION);
    return short ? `- ${name} — ${short}` : `- ${name}`;
  });
  return [mt(`${server} 的 ${tools.length} 个工具：`, `${tools.length} tools on ${server}:`), ...lines].join('\n');
}

/**
 * Unlike `describeOne`, this doesn't ignore case: `get_page` is refused with `get_Page` as a hint,
 * so a call runs only under an exact name.
 */
function resolveTool(all: McpTool[], server: string, name: string): McpTool {
  // A full name is accepted in either field, `tool` before `server`, and then the other field
  // isn't checked. `?? []` lets `flatMap` drop a miss.
  const [byFullName] = [name, server].flatMap((given) => all.find((tool) => fullName(tool) === given) ?? []);
  if (byFullName) return byFullName;
  const tools = toolsOf(all, server);
  const exact = tools.find((tool) => tool.name === name);
  if (exact) return exact;
  const similar = similarNames(name, tools);
  throw new Error(
    mt(
      `${server} 没有工具「${name}」。${similar && `相近的：${similar}。`}用 mcp_describe 查看全部工具。`,
      `${server} has no tool "${name}".${similar && ` Similar: ${similar}.`} Use mcp_describe to list all tools.`,
    ),
  );
}

/** Models give them as an object or as its text. Nothing for anything else. */
function argumentsOf(given: unknown): Args | undefined {
  // Missing or blank arguments count as `{}`, so a tool without required parameters can be called
  // without them.
  const value = typeof given === 'string' ? parseJson(given.trim() || '{}') : (given ?? {});
  return isRecord(value) ? value : undefined;
}

/**
 * Callers must use the returned arguments and not the given ones, since validation may convert
 * values: `{ n: '2' }` becomes `{ n: 2 }`. A mismatch is thrown again with advice that the model
 * can act on.
 */
function validated(tool: McpTool, given: unknown): Args {
  const input = argumentsOf(given);
  if (!input) throw new Error(mt('arguments 要是一个 JSON 对象', '`arguments` must be a JSON object'));
  const { name, description, inputSchema } = tool;
  try {
    const call = { type: 'toolCall', id: '', name, arguments: input } as Parameters<typeof validateToolArguments>[1];
    return validateToolArguments({ name, description, parameters: checkedSchema(inputSchema) }, call);
  } catch (error) {
    const [title, { message }] = [titleOf(tool), error as Error];
    throw new Error(
      mt(
        `参数不符合 ${title} 的要求：\n${message}\n先用 mcp_describe 查看它的参数再调用。`,
        `The arguments do not match what ${title} expects:\n${message}\nCheck its parameters with mcp_describe first.`,
      ),
    );
  }
}

/** The tool that a call of `mcp_call` stands for, with its arguments. Throws what is wrong with the call. */
export function calledTool(all: McpTool[], args: unknown): { tool: McpTool; input: Args } {
  // The cast checks nothing: `server` and `tool` must already be strings, or `trim` throws.
  const asked = args as { server: string; tool: string; arguments?: unknown };
  const tool = resolveTool(all, asked.server.trim(), asked.tool.trim());
  return { tool, input: validated(tool, asked.arguments) };
}

/**
 * Both tools work on the same list, but only `mcp_call` uses the port. The summary is made once,
 * here, so a changed list needs new tools.
 */
export function onDemandTools(all: McpTool[], port: McpPort): AgentTool[] {
  const summary = mcpSummaryLines(all.map((tool) => ({ server: tool.server, name: fullName(tool) })));
  const server = text(mt('服务器的名字', 'The name of the server'));
  return [
    {
      name: 'mcp_describe',
      label: mt('查看 MCP 工具', 'Look up MCP tools'),
      description: mt(
        `列出一个 MCP 服务器的工具，或者给出其中几个的说明和参数。用 mcp_call 调用之前先查。现有的服务器：\n${summary}`,
        `Lists an MCP server's tools, or gives the description and parameters of some. Use it before mcp_call. The servers:\n${summary}`,
      ),
      parameters: parameters(
        { server },
        { tools: texts(mt('要看参数的工具；不给就列出全部', 'The tools to show in full; omit it to list all')) },
      ),
      // A single name given as text becomes a list of one. An empty text becomes an empty list,
      // which shows all tools.
      prepareArguments: (args) =>
        isRecord(args) && typeof args.tools === 'string' ? { ...args, tools: args.tools ? [args.tools] : [] } : args,
      executionMode: 'sequential',
      async execute(_id, args) {
        const asked = args as { server: string; tools?: string[] };
        const words = describe(all, asked.server.trim(), asked.tools ?? []);
        return { content: bounded([{ type: 'text', text: words }]), details: undefined };
      },
    },
    {
      name: 'mcp_call',
      label: mt('调用 MCP 工具', 'Call an MCP tool'),
      description: mt(
        '调用 MCP 服务器的一个工具。它的参数先用 mcp_describe 查。',
        'Calls a tool of an MCP server. Look its parameters up with mcp_describe first.',
      ),
      parameters: parameters(
        { server, tool: text(mt('工具的名字', 'The name of the tool')) },
        { arguments: text(mt('工具的参数，写成一个 JSON 对象', "The tool's arguments, written as a JSON object")) },
      ),
      // Declared as a text, since some providers refuse an object without named fields.
      prepareArguments: (args) =>
        isRecord(args) && typeof args.arguments !== 'string'
          ? { ...args, arguments: JSON.stringify(args.arguments ?? {}) }
          : args,
      executionMode: 'sequential',
      async execute(_id, args, signal) {
        // Resolving and validating come first, so nobody is asked to approve a call that can't be
        // made. `runTool` then gets the real tool, so the guard judges that one and not
        // `mcp_call`.
        const { tool, input } = calledTool(all, args);
        return runTool(tool, input, port, signal);
      },
    },
  ];
}

/** A call of `mcp_call` as the call that it stands for; any other as it is. */
export function mcpShownCall(name: string, args: unknown): { name: string; args: unknown } {
  // Works from the call's text alone, without a list of tools, so it can also show a call whose
  // tool doesn't exist.
  if (name !== 'mcp_call' || !isRecord(args)) return { name, args };
  if (typeof args.server !== 'string' || typeof args.tool !== 'string' || !args.tool.trim()) return { name, args };
  const given = [args.server.trim(), args.tool.trim()];
  // The tool field is tried before the server field. The first group is lazy and ends at the first
  // `__` after the server, so `mcp__s__t__u` gives `s` and `t__u`.
  const [full] = given.toReversed().flatMap((each) => {
    const parts = /^mcp__(.+?)__(.+)$/s.exec(each);
    return parts ? [parts.slice(1)] : [];
  });
  const [server, tool] = full ?? given;
  if (!server || !tool) return { name, args };
  // Turns `s@/home/p` into `s`. The lookbehind spares an `@/` at the very start, which would
  // otherwise leave no server name.
  return { name: `mcp__${server.replace(/(?<!^)@\/.*/s, '')}__${tool}`, args: argumentsOf(args.arguments) };
}
