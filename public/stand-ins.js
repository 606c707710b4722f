// What the till uses and Chrome 109, Firefox 111 or Safari 16.4 lack. Runs before anything else, in the page and in the
// database worker, and leaves alone what the browser has.
(() => {
  function add(owner, methods) {
    for (const [name, value] of Object.entries(methods))
      if (owner && !(name in owner)) Object.defineProperty(owner, name, { value, configurable: true, writable: true });
  }

  function groupInto(groups, items, keyOf) {
    let index = 0;
    for (const item of items) {
      const key = keyOf(item, index++);
      const group = groups.get(key);
      if (group) group.push(item);
      else groups.set(key, [item]);
    }
    return groups;
  }

  add(Map, { groupBy: (items, keyOf) => groupInto(new Map(), items, keyOf) });
  add(Object, {
    groupBy(items, keyOf) {
      const groups = groupInto(new Map(), items, (item, index) => {
        const key = keyOf(item, index);
        return typeof key === 'symbol' ? key : String(key);
      });
      return Object.assign(Object.create(null), Object.fromEntries(groups));
    },
  });
  add(Promise, {
    withResolvers() {
      const parts = {};
      parts.promise = new Promise((resolve, reject) => Object.assign(parts, { resolve, reject }));
      return parts;
    },
  });

  add(Array, {
    async fromAsync(items) {
      const all = [];
      for await (const item of items) all.push(item);
      return all;
    },
  });
  add(Array.prototype, {
    toSorted(compare) {
      return [...this].sort(compare);
    },
    toReversed() {
      return [...this].reverse();
    },
    toSpliced(...change) {
      const copy = [...this];
      copy.splice(...change);
      return copy;
    },
    with(index, value) {
      const at = index < 0 ? this.length + index : index;
      if (!(at >= 0 && at < this.length)) throw new RangeError('Invalid index');
      const copy = [...this];
      copy[at] = value;
      return copy;
    },
  });

  add(Set.prototype, {
    union(other) {
      return new Set([...this, ...other.keys()]);
    },
    difference(other) {
      return new Set([...this].filter((item) => !other.has(item)));
    },
    symmetricDifference(other) {
      const added = [...other.keys()].filter((item) => !this.has(item));
      return new Set([...[...this].filter((item) => !other.has(item)), ...added]);
    },
    isSupersetOf(other) {
      return [...other.keys()].every((item) => this.has(item));
    },
  });

  add(ArrayBuffer.prototype, {
    transfer(length = this.byteLength) {
      const moved = structuredClone(this, { transfer: [this] });
      if (length === moved.byteLength) return moved;
      const resized = new Uint8Array(length);
      resized.set(new Uint8Array(moved, 0, Math.min(length, moved.byteLength)));
      return resized.buffer;
    },
  });

  function parseUrl(address, base) {
    try {
      return new URL(address, base);
    } catch {
      return null;
    }
  }
  add(URL, { parse: parseUrl, canParse: (address, base) => parseUrl(address, base) !== null });

  add(AbortSignal, {
    any(signals) {
      const either = new AbortController();
      for (const signal of signals) {
        const follow = () => either.abort(signal.reason);
        if (signal.aborted) follow();
        else signal.addEventListener('abort', follow, { once: true, signal: either.signal });
      }
      return either.signal;
    },
  });

  // A worker has no elements.
  add(globalThis.Element?.prototype, {
    checkVisibility() {
      return this.getClientRects().length > 0;
    },
  });
})();
