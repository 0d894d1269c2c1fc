import { ref } from 'vue'

/** Whoever forgot his password has typed his address already, and needs it again when he comes back. */
export const typedAddress = ref('')
