export { FieldLedgerScreen as default } from '#features/field/ledger/field-ledger-screen.tsx';
