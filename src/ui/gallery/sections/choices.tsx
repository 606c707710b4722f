/*
 * Puts the controls for picking something side by side, wired to a few pieces of local state.
 * Several controls share one value on purpose, so that changing one shows at once in the others.
 * The badges at the end are fixed and only show tones.
 */
import { useState } from 'react';
import {
  Checkbox,
  Choices,
  CountBadge,
  FilterChip,
  Radio,
  Segmented,
  StatusBadge,
  Switch,
  statusTone,
  Tabs,
  ThemeToggle,
} from '../../index.ts';
import { Columns, Line, Specimen } from '../specimen.tsx';

/**
 * The label doubles as id, so labels must differ within one list, and the state holds the label
 * itself: options('Sales') gives one entry with id and label Sales.
 */
const options = (...labels: string[]) => labels.map((label) => ({ id: label, label }));
/**
 * The figures belong together: ₵1,285.50 is rounded up to ₵1,300.00 in notes, and with the ₵260.00
 * owed it makes ₵1,545.50.
 */
const AMOUNTS = [
  { id: 'exact', label: 'Exact', amount: '₵1,285.50' },
  { id: 'notes', label: '₵100 notes', amount: '₵1,300.00' },
  { id: 'debt', label: 'Clear debt too', meta: 'Owes ₵260.00', amount: '₵1,545.50' },
];

export default function Choosing() {
  // One boolean serves both chips, so exactly one of All and Low is selected.
  const [low, setLow] = useState(false);
  // The starting value must equal one of the option ids, here the label Sales, for a tab to be
  // selected.
  const [tab, setTab] = useState('Sales');
  const [handover, setHandover] = useState('Take now');
  // Read by both the grid and the strip of amounts, which therefore move together.
  const [amount, setAmount] = useState('notes');
  // Drives the receipts switch, the SMS box and the mixed state of All outlets. That last box has
  // checked fixed at false, so pressing it alternates between mixed and empty.
  const [on, setOn] = useState(true);
  return (
    <Specimen title="Choosing" about="Chips filter, tabs change what is shown, a segmented control sets one of a few.">
      <Line>
        <FilterChip label="All" count={61} selected={!low} onPress={() => setLow(false)} />
        <FilterChip label="Low" count={2} icon="alert-circle-outline" selected={low} onPress={() => setLow(true)} />
        <FilterChip label="Expired" disabled />
        <Segmented
          label="Handover"
          options={options('Take now', 'Deliver later')}
          value={handover}
          onChange={setHandover}
        />
      </Line>
      <Tabs label="Account" options={options('Sales', 'Payments', 'Cheques', 'Notes')} value={tab} onChange={setTab} />
      <Columns>
        <Choices label="Quick amounts" options={AMOUNTS} value={amount} onChange={setAmount} />
        <Choices label="Amounts in a strip" layout="strip" options={AMOUNTS} value={amount} onChange={setAmount} />
        <div>
          <Switch label="Print receipts" hint="After every sale" checked={on} onChange={setOn} />
          <Switch label="Open the drawer" disabled checked={false} onChange={setOn} />
          <Checkbox label="Send by SMS" checked={on} onChange={setOn} />
          <Checkbox label="All outlets" indeterminate={on} checked={false} onChange={() => setOn(!on)} />
          <Radio label="Main catalog" checked onChange={() => {}} />
          <ThemeToggle />
        </div>
      </Columns>
      <Line>
        <StatusBadge label="Draft" />
        <StatusBadge label="Placed" showDot tone="primary" />
        <StatusBadge label="Paid" showDot tone={statusTone('payment', 'paid')} />
        <StatusBadge label="Cheque pending" showDot tone={statusTone('payment', 'pending')} />
        <StatusBadge label="Bounced" showDot tone={statusTone('payment', 'bounced')} />
        <CountBadge count={6} />
      </Line>
    </Specimen>
  );
}
