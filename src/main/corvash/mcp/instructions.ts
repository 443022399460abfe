// What a shell's model is told of the endpoint. Shells cut long instructions: keep them below 1,500 characters.
import { mt } from '@lumivane/core/i18n';

/**
 * A function rather than a constant, so that `mt` picks the language at each call. Both texts name
 * the tools literally: a renamed tool has to be changed in each.
 */
export const mcpInstructions = (): string =>
  mt(
    [
      'Lumivane 是用户用来阅读、摘录和做脑图的应用。',
      '这些工具操作正在运行的应用：改动和用户自己改的一样，可以用 app_undo 或在应用里按 ⌘Z 撤销，并会同步到用户的其他设备。',
      '先用 app_state 看有哪些集合；不要直接改书库里的文件。',
      '只读的工具可以随意用；会改动书库的工具要先由用户在应用里（或手机上）批准。被拒绝的调用不要原样重试，先问用户想怎么做。',
      '要看这段对话更早部分的全文（包括转接之前在别的外壳里的那些轮），用 app_thread_read。',
      '用图表、滑块或分步演示能讲得更清楚时，先用 read_widget_guide 读规范，再用 show_widget；闲聊和简单问答不要用。',
    ].join('\n'),
    [
      "Lumivane is the user's application for reading, excerpting and mind maps.",
      "These tools act on the running application: a change behaves like the user's own edit, can be undone with app_undo or with ⌘Z in the application, and syncs to the user's other devices.",
      "Begin with app_state to see the Collections, and never edit the library's files directly.",
      "Use read-only tools freely. Tools that change the library first need the user's approval in the application (or on the phone). Do not retry a declined call unchanged: ask the user what they want.",
      'Use app_thread_read for earlier parts of this conversation in full, including turns from another harness before a handoff.',
      'To explain with a chart, sliders or a step-by-step demo, read the guide with read_widget_guide and then use show_widget; not for ordinary chat or simple questions and answers.',
    ].join('\n'),
  );

/** Claude Code keeps a session's first system prompt, which thus outlives the server's name. */
export function mcpSystemPrompt(server: string): string {
  // Has to keep the form of `PREFIX` in mcp-name, or the model looks for names that do not exist.
  // A server called `lumivane_kvr0a1b2c3d` gives `mcp__lumivane_kvr0a1b2c3d__app_state`.
  const example = `mcp__${server}__app_state`;
  const naming = mt(
    `这些工具的名字形如 ${example}；需要时先用 ToolSearch 找到它们。应用重启后名字中间的服务器名会变：没有这个工具时，用 ToolSearch 搜 app_state 得到现在的名字。`,
    `These tools are named like ${example}; find them with ToolSearch first when needed. The server's name in them changes when the application restarts: if there is no such tool, search for app_state to get the current names.`,
  );
  // The naming part is added only here. `initialize` sends the instructions without it, so the
  // length limit has to hold for them alone and, on this path, for both together.
  return `${mcpInstructions()}\n${naming}`;
}
