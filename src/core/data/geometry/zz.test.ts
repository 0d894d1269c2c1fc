/*
 * Prints how many milliseconds union takes for stars of 201, 601 and 1001 corners, and the error
 * where it throws.
 */
import { test } from 'vitest'
import { union } from './clip.ts'
test('t', () => {
  for (const n of [201, 601, 1001]) { const k=(n-1)/2; const s = Array.from({length:n},(_, i)=>{const a=i*k*2*Math.PI/n; return [15+0.01*Math.cos(a),50+0.01*Math.sin(a)]}); s.push(s[0]!)
  const t=Date.now(); try { union({type:'Polygon',coordinates:[s]} as never) } catch(e) { console.log('err', String(e).slice(0,90)) } console.log('union', n, Date.now()-t) }
}, 60000)
