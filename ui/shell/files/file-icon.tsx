import { fileIconDrawing } from './file-type-icons';

/** The icon of a file's type, by its name. */
export function FileIcon({ name, size }: { name: string; size?: number }) {
  return (
    <svg
      className="icon"
      viewBox="0 0 24 24"
      aria-hidden="true"
      style={size === undefined ? undefined : { width: size, height: size }}
      dangerouslySetInnerHTML={{ __html: fileIconDrawing(name) }}
    />
  );
}
