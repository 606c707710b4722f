// @vitest-environment happy-dom
import { act } from 'react';
import { createRoot } from 'react-dom/client';
import { expect, test } from 'vitest';
import { localDataEvents } from '#db/events.ts';
import { sleep } from '#lib/async.ts';
import { type LocalQuery, useLocalQuery } from './use-local-query.ts';

Object.assign(globalThis, { IS_REACT_ACT_ENVIRONMENT: true });

const reads: PromiseWithResolvers<string>[] = [];
let query: LocalQuery<string> | undefined;

function Screen({ search }: { search: string }) {
  query = useLocalQuery(['customers'], () => {
    reads.push(Promise.withResolvers());
    return reads.at(-1)!.promise;
  }, [search]);
  return null;
}

test('a query keeps its data while it reads, drops stale answers and reads once for a burst', async () => {
  const root = createRoot(document.createElement('div'));
  const step = (action: () => void) =>
    act(async () =>
      sleep(0)
        .then(action)
        .then(() => sleep(40)),
    );
  const change = (table: string) => localDataEvents.emit({ tables: [table], source: 'local-write', reason: 'test' });

  await step(() => root.render(<Screen search="a" />));
  await step(() => reads[0]!.resolve('Ama'));
  await step(() => root.render(<Screen search="k" />));
  expect(query).toMatchObject({ data: 'Ama', loading: true });
  await step(() => root.render(<Screen search="ko" />));
  await step(() => reads[2]!.resolve('Kofi'));
  await step(() => reads[1]!.resolve('Kwame'));
  await step(() => change('sales'));
  expect(query).toMatchObject({ data: 'Kofi', loading: false });
  expect(reads).toHaveLength(3);

  await step(() => ['customers', 'customers'].forEach(change));
  await step(() => change('customers'));
  expect(reads).toHaveLength(4);
  await step(() => reads[3]!.reject(new Error('busy')));
  expect(query).toMatchObject({ data: 'Kofi', error: { message: 'busy' } });
  await step(() => reads[4]!.resolve('Kojo'));
  expect(query).toMatchObject({ data: 'Kojo', error: null });
  await step(() => root.unmount());
});
