/** A script of its own, because it is larger than all the rest. A window loads it when English mode begins. */
import '../../shared/english'
