/*
 * Splits each CSS rule with hover selectors into up to three: selectors without hover stay as they
 * are, hover ones apply except on touch screens, and copies with `:active` apply only there.
 */
import type { AtRule, Plugin, Rule } from 'postcss';

const touchOnly = '(hover: none) and (pointer: coarse)';
const hover = /:hover\b/g;

const insideTouchQuery = (rule: Rule): boolean => {
  for (let parent = rule.parent; parent; parent = parent.parent as typeof parent)
    if (parent.type === 'atrule' && (parent as AtRule).params.includes(touchOnly)) return true;
  return false;
};

/**
 * Turns hover styles into active ones where the screen is the only pointer: a tapped button would keep its hover
 * colour there.
 */
export function touchStyles(): Plugin {
  return {
    postcssPlugin: 'touch-styles',
    Rule(rule, { AtRule }) {
      const hovering = rule.selectors.filter((selector) => selector.match(hover));
      // PostCSS visits the new rules too. Both new queries contain `touchOnly`, even the negated
      // one, so their rules are passed over here; otherwise the hover copy would be wrapped again
      // without end.
      if (hovering.length === 0 || insideTouchQuery(rule)) return;
      const others = rule.selectors.filter((selector) => !selector.match(hover));
      const pressed = rule.clone({ selectors: hovering.map((selector) => selector.replace(hover, ':active')) });
      const hovered = rule.clone({ selectors: hovering });
      if (others.length > 0) rule.before(rule.clone({ selectors: others }));
      rule.replaceWith(
        new AtRule({ name: 'media', params: `not all and ${touchOnly}`, nodes: [hovered] }),
        new AtRule({ name: 'media', params: touchOnly, nodes: [pressed] }),
      );
    },
  };
}
