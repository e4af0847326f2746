import { type IconName, iconGlyph } from './icon-map';

export type { IconName } from './icon-map';

interface IconProps {
  /**
   * Write names out whole, in a table or a condition: the build keeps the
   * glyphs whose names it finds in the sources.
   */
  name: IconName;
  /** Pixels. 16 unless a style of its place says otherwise. */
  size?: number;
  className?: string;
  filled?: boolean;
}

/** A pictogram in the colour of the text. Never the only name of a control. */
export function Icon({ name, size, className, filled }: IconProps) {
  const classes = ['icon', size === 14 && 'small', filled && 'filled', className];
  return (
    <svg
      className={classes.filter(Boolean).join(' ')}
      viewBox="0 0 24 24"
      aria-hidden="true"
      style={size === undefined || size === 14 ? undefined : { width: size, height: size }}
      dangerouslySetInnerHTML={{ __html: iconGlyph(name) ?? '' }}
    />
  );
}

export function SmallIcon({ n, s = 16 }: { n: IconName; s?: number }) {
  return <Icon name={n} size={s} className="i" />;
}
