import type { CSSOptions } from 'vite';

type PostCss = Exclude<CSSOptions['postcss'], string | undefined>;
type PostCssPlugin = Extract<NonNullable<PostCss['plugins']>[number], { postcssPlugin: string }>;

const MIX = /color-mix\(in srgb, (var\([\w-]+\)|\w+) (\d+)%, (var\([\w-]+\)|\w+)\)/gi;

/** The nearer of the two colours. A faint tint over whatever lies below becomes the kit's own. */
function nearest(_: string, colour: string, percent: string, ground: string): string {
  if (Number(percent) >= 50) return colour;
  if (ground !== 'transparent') return ground;
  return Number(percent) < 20 ? 'var(--wash)' : 'var(--wash-strong)';
}

/**
 * Chrome 109 and 110 mix no colours. They drop a declaration that does so with a variable only once it has won over
 * every plain one, so a fallback before it would not help.
 */
export const colorMixFallback: PostCssPlugin = {
  postcssPlugin: 'color-mix-fallback',
  Once(root, { AtRule }) {
    root.walkDecls((declaration) => {
      const value = declaration.value.replace(MIX, nearest);
      // Words without a colour of their own take that of the text around them, which can be read.
      if (value === declaration.value || declaration.prop === 'color') return;
      const params = 'not (color: color-mix(in srgb, red, red))';
      declaration.after(new AtRule({ name: 'supports', params, nodes: [declaration.clone({ value })] }));
    });
  },
};
