/*
 * Holds the ready-made requests for the assistant: a fixed list of reading skills and a builder
 * for installed ones. Names and descriptions go through tx, while each prompt gives mt a Chinese
 * and an English wording, so the two must be changed together. The list is a function, so its
 * texts are made anew on each call and not fixed when the module loads. The prompts also set
 * limits for the model: explaining and summarising leave the cards alone, and tidying the map
 * deletes nothing.
 */
import { mt, tx } from '@lumivane/core/i18n';
import type { Skill } from './extras.ts';

/**
 * Adds the line that the welcome screen shows under the skill's name. A click there hands the
 * whole object to setExtras, desc included, whereas installedSkill makes a plain Skill without
 * one, so code that takes any Skill can't count on desc.
 */
export interface ReadingSkill extends Skill {
  desc: string;
}

/** What people ask for most while they read. Each works on what is attached, else on what is open. */
export const readingSkills = (): ReadingSkill[] => [
  {
    name: tx('讲解'),
    desc: tx('把这一页或附上的内容讲明白'),
    prompt: mt(
      '给我讲明白我附上的内容；没有附就讲我正在看的这一页，需要时连前后页一起读。先用一两句话说它在讲什么，再讲难懂的地方：补上跳过的步骤，解释术语，举一个具体的例子。不要动卡片。',
      'Explain what I attached; if I attached nothing, the page I am on, with the pages around it where needed. Say in a sentence or two what it is about, then take the hard parts: fill in skipped steps, explain the terms, give one concrete example. Leave the cards alone.',
    ),
  },
  {
    name: tx('做卡片'),
    desc: tx('从这一页提炼卡片，每张都能跳回原句'),
    prompt: mt(
      '从我附上的内容里提炼卡片；没有附就用我正在看的这一页。先看看脑图里已经有什么，不要重复。只挑值得记住的概念、结论和论据，每张带上原句，按内容的层次挂好。最后用一两句话说你提议了什么。',
      'Make cards from what I attached; if I attached nothing, from the page I am on. First see what the map has, and repeat nothing. Take only the concepts, claims and arguments worth remembering, give each its quote, and nest them as the content does. End with a sentence or two on what you proposed.',
    ),
  },
  {
    name: tx('总结'),
    desc: tx('这份原文讲了什么，重点在哪几页'),
    prompt: mt(
      '总结我附上的内容；没有附就总结我打开的这份原文。太长就先读目录、开头和结尾，再挑关键的章节，并告诉我你读了哪些页。先用一段话说主旨，再列要点，每条注明页码。不要动卡片。',
      'Summarise what I attached; if I attached nothing, the source I have open. If it is long, read its contents, beginning and end, then the key sections, and tell me which pages you read. Give the main idea in one paragraph, then the key points, each with its page. Leave the cards alone.',
    ),
  },
  {
    name: tx('考考我'),
    desc: tx('一问一答，看看是不是真懂了'),
    prompt: mt(
      '就我附上的内容考考我；没有附就用我正在看的这一页和相关的卡片。一次只问一道要想一想才能答的题，不要透露答案，等我回答。然后指出对在哪、错在哪、原文在第几页，再问下一道。',
      'Quiz me on what I attached; if I attached nothing, on the page I am on and the cards about it. Ask one question at a time that takes understanding rather than recall, give nothing away, and wait for my answer. Then say what was right, what was wrong and on which page it stands, and ask the next.',
    ),
  },
  {
    name: tx('整理脑图'),
    desc: tx('把散的卡片归类，补上标题'),
    prompt: mt(
      '整理我打开的这张脑图：把散的卡片按主题归类，需要时新建主题卡片，给没有标题的摘录补上标题。已经合理的结构不要动，不要改我写的笔记，不要删卡片；发现重复的就告诉我。最后简单说说你的思路。',
      'Tidy the map I have open: group loose cards by topic, with new topic cards where needed, and give titles to excerpts that lack one. Leave alone what is already well arranged, do not touch my notes, and delete nothing; tell me of duplicates instead. End with a few words on your reasoning.',
    ),
  },
];

/** An installed skill, which the model loads itself. */
export const installedSkill = (name: string): Skill => ({
  name,
  prompt: mt(
    `用 skill 工具加载技能「${name}」，照它的说明做。`,
    `Load the skill "${name}" with the skill tool and follow its instructions.`,
  ),
});
