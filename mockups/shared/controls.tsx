/*
 * Supplies the buttons, fields and text blocks that the pages are built from. Pages keep data in
 * plain objects that React doesn't watch, so Button, Input and Select call redraw once the
 * caller's handler has run. Field, the switches and the folds build on these and get that
 * behaviour with them. Several controls spread the caller's remaining props last, which lets a
 * caller override the defaults set here.
 */
import { type ComponentProps, type ReactNode, useState } from 'react';
import { redraw } from './page.tsx';

/**
 * Drops false, undefined and empty names, so a caller can write a condition followed by && and a
 * class name.
 */
export const classes = (...names: (string | false | undefined)[]): string => names.filter(Boolean).join(' ');

export const Icon = ({ path }: { path: string }) => (
  <svg className="icon" viewBox="0 0 24 24" aria-hidden="true">
    <path d={path} />
  </svg>
);

type ButtonProps = ComponentProps<'button'> & { onPress?(): unknown; on?: boolean };

/**
 * Leaving out on also leaves out aria-pressed, so a plain button isn't announced as a toggle.
 */
export function Button({ onPress, on, className = 'button', ...rest }: ButtonProps) {
  // The handler goes first so that redraw shows its changes. Pass onPress rather than onClick:
  // rest is spread after onClick, so a caller's own would replace this function and the redraw
  // with it.
  function press() {
    onPress?.();
    redraw();
  }
  return <button type="button" className={className} aria-pressed={on} onClick={press} {...rest} />;
}

/**
 * className stands before the spread in these three, so a caller's className replaces it rather
 * than adding to it.
 */
export const Primary = (props: ButtonProps) => <Button className="button primary" {...props} />;
export const Link = (props: ButtonProps) => <Button className="link" {...props} />;
export const Chip = (props: ButtonProps) => <Button className="chip" {...props} />;

/** For a chip whose state nothing reads. */
export function ToggleChip({ isOn = false, ...rest }: ButtonProps & { isOn?: boolean }) {
  // isOn sets the starting state only; changing the prop later has no effect.
  const [on, setOn] = useState(isOn);
  return <Chip on={on} onPress={() => setOn(!on)} {...rest} />;
}

/**
 * The native value, prefix and step are left out because they are redefined here: value is text
 * only, prefix is drawn before the input and step is a function.
 */
export interface InputProps extends Omit<ComponentProps<'input'>, 'value' | 'prefix' | 'step'> {
  value?: string;
  prefix?: string;
  /** At every keystroke. */
  onText?(text: string): unknown;
  /** When the field is left after typing. */
  onLeave?(text: string): unknown;
  /** What the arrow keys make of the text. */
  step?(text: string, by: number): string;
}

/** While it is being typed in, it shows what was typed, whatever the page makes of that. */
export function Input({ value, prefix, onText, onLeave, step, ...rest }: InputProps) {
  // null means that nothing has been typed since the field was entered. An empty draft still
  // counts as typed text, which is why the fallback to value uses ?? and not ||. Without a value
  // prop the input stays uncontrolled and the draft merely records that typing took place.
  const [draft, setDraft] = useState<string | null>(null);
  function type(text: string) {
    setDraft(text);
    onText?.(text);
    redraw();
  }
  const input = (
    <input
      autoComplete="off"
      inputMode={prefix ? 'decimal' : undefined}
      value={value === undefined ? undefined : (draft ?? value)}
      onChange={({ target }) => type(target.value)}
      onBlur={() => {
        // Passing through a field without typing doesn't call onLeave. Clearing the draft
        // afterwards lets the field show the stored text, which onLeave may have reformatted.
        if (draft !== null) onLeave?.(draft);
        setDraft(null);
        redraw();
      }}
      onKeyDown={(event) => {
        if (!step || (event.key !== 'ArrowUp' && event.key !== 'ArrowDown')) return;
        // Keeps the browser from moving the caret or stepping a number field by itself.
        event.preventDefault();
        // A step takes the same path as typing, so it reaches onText at once and onLeave later.
        type(step(event.currentTarget.value, event.key === 'ArrowUp' ? 1 : -1));
      }}
      {...rest}
    />
  );
  if (!prefix) return input;
  return (
    <span className="prefixed">
      <span>{prefix}</span>
      {input}
    </span>
  );
}

/** The props that tie a field to a text of the state. */
export const bind = <K extends string>(record: Record<NoInfer<K>, string>, key: K, after?: () => void) => ({
  value: record[key],
  onText(text: string) {
    // The record is changed in place, and Input redraws afterwards. The value beside this is read
    // when bind is called, so call bind anew in each render.
    record[key] = text;
    after?.();
  },
});

interface LabelProps {
  label: string;
  required?: boolean;
  hint?: string;
  /** Beside the label. */
  links?: ReactNode;
}

/**
 * The label is a plain span that isn't tied to the control, so the control inside needs an
 * aria-label of its own.
 */
export function Group({ label, required, hint, links, children }: LabelProps & { children: ReactNode }) {
  return (
    <div className="field">
      <div className="row between">
        <span className="label">
          {label} {required && <span className="bad">*</span>}
        </span>
        {links && <span className="row">{links}</span>}
      </div>
      {children}
      {hint && <small>{hint}</small>}
    </div>
  );
}

export function Field({ label, required, hint, links, children, ...input }: LabelProps & InputProps) {
  return (
    <Group label={label} required={required} hint={hint} links={links}>
      <Input aria-label={label} {...input} />
      {children}
    </Group>
  );
}

export function Description({ hint, children, ...area }: ComponentProps<'textarea'> & { hint: string }) {
  return (
    <Group label="Description" hint={hint} links={children}>
      <textarea aria-label="Description" rows={3} {...area} />
    </Group>
  );
}

/**
 * The browser keeps the choice, starting with the first option. Each text doubles as key and
 * value, so the options must differ from one another.
 */
export function Select({ label, options, onPick }: { label: string; options: string[]; onPick?(text: string): void }) {
  function pick(text: string) {
    onPick?.(text);
    redraw();
  }
  return (
    <Group label={label}>
      <select aria-label={label} onChange={({ target }) => pick(target.value)}>
        {options.map((option) => (
          <option key={option}>{option}</option>
        ))}
      </select>
    </Group>
  );
}

export function SwitchRow(props: { title: string; line: string; name?: string; on: boolean; onPress(): unknown }) {
  const { title, line, name = title, on, onPress } = props;
  return (
    <div className="row between nowrap switch-row">
      <Lines title={title} line={line} />
      <Button className="switch" role="switch" aria-label={name} aria-checked={on} onPress={onPress} />
    </div>
  );
}

export const Lines = ({ title, line }: { title: ReactNode; line: ReactNode }) => (
  <span className="lines">
    <b>{title}</b>
    <small>{line}</small>
  </span>
);

export const Heading = ({ title, line }: { title: string; line: ReactNode }) => (
  <div>
    <h2>{title}</h2>
    <p className="muted">{line}</p>
  </div>
);

/** Keeps what is folded away, so that its fields keep their texts. */
export function Fold(props: { head(isOpen: boolean): ReactNode; startsOpen?: boolean; children: ReactNode }) {
  // Read once at mounting; after that, only presses on the head change it.
  const [isOpen, setOpen] = useState(props.startsOpen ?? false);
  return (
    <div className="fold">
      <Button className="fold-head" aria-expanded={isOpen} onPress={() => setOpen(!isOpen)}>
        {props.head(isOpen)}
      </Button>
      <div className="stack fold-body" hidden={!isOpen}>
        {props.children}
      </div>
    </div>
  );
}

export const chevron = (isOpen: boolean): string => (isOpen ? '▴' : '▾');

export const Photo = ({ label = 'Photo', hint, ...button }: ButtonProps & Partial<LabelProps>) => (
  <Group label={label} hint={hint}>
    <Button className="photo" {...button} />
  </Group>
);

export const CODE_FIELD = { hint: "We'll create one if you skip this.", placeholder: 'Optional' };
