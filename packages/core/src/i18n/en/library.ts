export default {
  父母: 'parent',
  子女: 'child',
  本质: 'essence',
  表象: 'appearance',
  主人: 'master',
  仆人: 'servant',
  剩余的来处: 'source of the surplus',
  剩余: 'surplus',
  镜像的原型: 'original of the mirror image',
  镜像: 'mirror image',
  恋人: 'lover',
  朋友: 'friend',
} satisfies Record<string, string>;
