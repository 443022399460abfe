/**
 * Explains in English what skills are, where their folders lie and how they are confirmed. Folder
 * names, SKILL.md and the /name syntax describe real places and input, so a translation must not
 * alter them except for the sample name. Two values stand in double quotes because they contain
 * straight apostrophes.
 */
export default {
  在网上查资料: 'Look things up on the web',
  把一个网页读成文字: 'Read a web page as text',
  使用技能: 'Use skill',
  个人: 'Personal',
  'Claude 插件': 'Claude plugin',
  '技能是带 SKILL.md 的文件夹，放在书库的 skills、项目的 .lumivane/skills，或者 Claude Code、Codex 放技能的地方。在对话里输入 /名字 来调用。':
    "A skill is a folder with a SKILL.md: in the library's skills folder, in the project's .lumivane/skills, or where Claude Code and Codex keep theirs. Type /name in a chat to call one.",
  还没有技能: 'No skills yet',
  '书库里的说明，你还没有确认过：Bot 读了它，去新网站之前会先问你':
    'From the library, and not confirmed by you yet: a bot that has read it asks before it goes to new sites',
  '看过了，可以照做': 'I have read it, bots may follow it',
  按需读入已安装技能的说明: "Load an installed skill's instructions when needed",
} satisfies Record<string, string>;
