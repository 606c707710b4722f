/*
 * Shows the button variants in their normal, disabled and loading states, then the sizes, the link
 * button and the icon buttons. It keeps no state and most buttons have no handler, since looks are
 * the point here.
 */
import { Button, IconButton, LinkButton, ModalCloseButton } from '../../index.ts';
import { Line, Specimen } from '../specimen.tsx';

/**
 * Literal types let each entry be passed as variant. A name added here appears in all three state
 * rows.
 */
const VARIANTS = ['primary', 'secondary', 'outline', 'ghost', 'danger'] as const;

export default function Buttons() {
  // Each state object is spread onto a whole row of variants. Its property names make the row key:
  // an empty string, disabled and loading. A further state needs a different set of names, or two
  // rows would share a key.
  return (
    <Specimen title="Buttons" about="One filled button in a view: the next step. Everything else steps back.">
      {[{}, { disabled: true }, { loading: true }].map((state) => (
        <Line key={Object.keys(state).join()}>
          {VARIANTS.map((variant) => (
            <Button key={variant} variant={variant} title="Save" {...state} />
          ))}
        </Line>
      ))}
      <Line>
        <Button size="sm" title="Small" />
        <Button title="Medium" />
        <Button size="lg" title="Large" />
        <Button size="chrome" variant="secondary" icon="download-outline" title="Export" />
        <Button size="chrome" icon="add" title="Add product" />
        <LinkButton>Change</LinkButton>
      </Line>
      <Button size="next" keyHint="Enter" title="Take payment" />
      <Line>
        <IconButton icon="pricetag-outline" label="Discount" />
        <IconButton icon="pricetag-outline" label="Discount" pressed />
        <IconButton icon="pricetag-outline" label="Discount" disabled />
        <IconButton icon="options-outline" label="Filters" variant="framed" />
        <IconButton icon="truck-outline" label="Deliveries" variant="framed" pressed />
        <IconButton icon="cash-register" label="Register" />
        <IconButton icon="trash-outline" label="Remove" variant="danger" />
        <ModalCloseButton />
      </Line>
    </Specimen>
  );
}
