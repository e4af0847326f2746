import { FileIcon } from '@varnok/shell/files/file-icon';
import { Icon } from '@varnok/shell/kit/icon';
import { CanvasMark, ComputerMark } from '@varnok/shell/kit/token-marks';
import { useEffect, useRef } from 'react';
import { AppMark } from '../apps/app-mark';
import { FilePathLabel } from '../files/file-path-label';
import type { ComposerTrigger } from './editor/trigger';
import type { MentionOption, MentionSection } from './mention-rows';
import './mention-popup.css';

const LABELS = { '/': 'Commands', $: 'Skills', '@': 'Mentions' };

interface MentionPopupProps {
  trigger: ComposerTrigger['trigger'];
  sections: readonly MentionSection[];
  /** Key of the row that Enter chooses. */
  active: string | undefined;
  choose: (option: MentionOption) => void;
}

/** The editor keeps the focus and names the active row by its id. */
export function optionId(key: string): string {
  return `mention-${key}`;
}

export function MentionPopup({ trigger, sections, active, choose }: MentionPopupProps) {
  const list = useRef<HTMLDivElement>(null);
  useEffect(() => {
    list.current?.querySelector('[aria-selected="true"]')?.scrollIntoView({ block: 'nearest' });
  }, [active, sections]);

  return (
    <div
      ref={list}
      className={`popover offers mention-popup ${trigger === '@' ? 'files-pop' : ''}`}
      role="listbox"
      aria-label={LABELS[trigger]}
      onMouseDown={(event) => event.preventDefault()}
    >
      {sections.map(({ title, hint, options }) => (
        <section key={title} role="group" aria-label={title}>
          <h3 className="heading">{title}</h3>
          {hint && <p className="offers-note">{hint}</p>}
          {options.map((option) => (
            <button
              key={option.key}
              type="button"
              id={optionId(option.key)}
              className="row"
              role="option"
              tabIndex={-1}
              aria-selected={option.key === active}
              onClick={() => choose(option)}
            >
              <OptionContent option={option} />
            </button>
          ))}
        </section>
      ))}
    </div>
  );
}

function OptionContent({ option }: { option: MentionOption }) {
  const { label, detail } = option;
  if (option.kind === 'command') {
    return (
      <span className="cut">
        <code>{label}</code>
        <small>{detail}</small>
      </span>
    );
  }
  return (
    <>
      <OptionMark option={option} />
      {option.kind === 'block' && option.block.kind === 'file' ? (
        <FilePathLabel file={label} />
      ) : (
        <span className="cut">
          {label}
          {detail && <small>{detail}</small>}
        </span>
      )}
    </>
  );
}

function OptionMark({ option }: { option: Exclude<MentionOption, { kind: 'command' }> }) {
  if (option.kind === 'new-canvas') return <Icon name="plus" />;
  switch (option.block.kind) {
    case 'computer':
      return <ComputerMark />;
    case 'canvas':
      return <CanvasMark />;
    case 'app':
      return <AppMark id={option.block.app.id} logo={option.logo} />;
    case 'skill':
      return <Icon name="toolbox" />;
    default:
      return <FileIcon name={option.label} />;
  }
}
