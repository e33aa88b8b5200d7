/*
 * Checks both layers that turn bytes into values: the decoder that cuts lines, and the reassembler
 * that joins chunks. The chunks come from inChunks(), which slices the JSON of a frame by bytes,
 * so each case can reorder or alter real ones. Every faulty run has to throw instead of yielding a
 * value.
 */
import { expect, test } from 'vitest';
import { decodeBase64, OMP_RPC_CHUNK_PAYLOAD_BYTES, OmpChunkReassembler, OmpLineDecoder } from './framing';

test('a character that is cut in two by a read arrives whole', () => {
  const decoder = new OmpLineDecoder({ maxFrameBytes: 100, onUnparseableLine: () => {} });
  const bytes = Buffer.from('{"text":"größer"}\n{"un');
  // The letter takes two bytes in UTF-8 and indexOf finds the first, so the cut falls between
  // them.
  const cut = bytes.indexOf('ö') + 1;
  expect(decoder.push(bytes.subarray(0, cut))).toEqual([]);
  expect(decoder.push(bytes.subarray(cut))).toEqual([{ text: 'größer' }]);
  expect(decoder.end()).toBe('{"un');
});

/**
 * Each letter is two bytes, which makes 524,288, and the JSON around them adds 32. That is two
 * full chunks and a third of 32 bytes.
 */
const large = { type: 'message_end', text: 'ä'.repeat(OMP_RPC_CHUNK_PAYLOAD_BYTES) };

test('a frame that came in chunks is joined, and the next value is read as ever', () => {
  const reassembler = new OmpChunkReassembler();
  const chunks = inChunks(large);
  const last = chunks.pop();
  expect(chunks.map((chunk) => reassembler.push(chunk))).toEqual([undefined, undefined]);
  expect(reassembler.push(last)).toEqual(large);
  expect(reassembler.push({ type: 'agent_start' })).toEqual({ type: 'agent_start' });
});

const [first, second, third] = inChunks(large);
test.each([
  ['another frame in between', [first, { type: 'agent_start' }]],
  ["another frame's chunk in between", [first, { ...second, chunkId: 'other' }]],
  ['a chunk that comes twice', [first, first]],
  ['a chunk that is missing', [first, third]],
  ['less than was announced', [{ ...first, count: 1 }]],
])('%s is refused', (_, values) => {
  // A fresh one for each row, since a refused run leaves its chunks behind.
  const reassembler = new OmpChunkReassembler();
  expect(() => values.map((value) => reassembler.push(value))).toThrow('omp rpc');
});

test.each([
  ['', 'invalid'],
  ['a-b=', 'invalid'],
  ['eB==', 'non-canonical'],
])('the payload "%s" is %s', (data, fault) => {
  // "eB==" decodes to "x", but its unused low bits are not zero. Encoding "x" again gives "eA==",
  // and that difference is what gets it refused.
  expect(() => decodeBase64(data)).toThrow(`OMP rpc chunk carried ${fault} base64 data`);
});

/** As OMP does it. */
function inChunks(frame: object) {
  const bytes = Buffer.from(JSON.stringify(frame));
  const count = Math.ceil(bytes.length / OMP_RPC_CHUNK_PAYLOAD_BYTES);
  return Array.from({ length: count }, (_, index) => {
    const start = index * OMP_RPC_CHUNK_PAYLOAD_BYTES;
    const data = bytes.subarray(start, start + OMP_RPC_CHUNK_PAYLOAD_BYTES).toString('base64');
    return { type: 'rpc_chunk', chunkId: 'rpc-1', index, count, byteLength: bytes.length, data };
  });
}
