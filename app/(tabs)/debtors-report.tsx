import { CollectionsDueScreen } from '#features/reports/till/collections-due-screen.tsx';

export default () => <CollectionsDueScreen title="Debtors" columnPrefsId="debtors" />;
