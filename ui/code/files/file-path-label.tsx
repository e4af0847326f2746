import './file-path-label.css';

/** A path on one line. Too long, it loses its folder first; the row around it then tells it whole in its tooltip. */
export function FilePathLabel({ file }: { file: string }) {
  const name = Math.max(file.lastIndexOf('/'), file.lastIndexOf('\\')) + 1;
  return (
    <span className="file-path">
      {name > 0 && (
        <span className="cut" data-tooltip-label="">
          {file.slice(0, name)}
        </span>
      )}
      <span className="cut" data-tooltip-label="">
        {file.slice(name)}
      </span>
    </span>
  );
}
